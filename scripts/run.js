/** Sets up what is missing and runs one of the project's files: `node scripts/run.js FILE [ARGUMENT …]`. */
import { run, setUp } from './setup.js';

const [file, ...rest] = process.argv.slice(2);
process.exit(run(setUp(), file, rest));
