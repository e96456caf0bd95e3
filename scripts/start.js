/** `npm start [-- file]`: sets up what is missing and starts Calvora. */
import { prepare, run, setUp } from './setup.js';

const runtime = setUp();
const prepared = prepare(runtime);
if (prepared !== 0) process.exit(prepared);

// The program checks itself on workbooks that are made, not kept.
if (process.argv.some(argument => /^--(ui-)?smoke$/.test(argument))) run(runtime, 'test/corpus-maker/index.ts');

// npm runs this in the project's folder; a file named on the command line counts from where the person stands.
process.exit(run(runtime, 'src/main/index.ts', process.argv.slice(2), process.env.INIT_CWD));
