/** `npm test`: sets up what is missing and checks everything. */
import { run, setUp } from './setup.js';

process.exit(run(setUp(), 'scripts/check.ts'));
