/**
 * Sets up what is missing and runs one of the project's files, named from the project's folder or by its full path:
 *
 *   node scripts/run.js src/xlsx/rail/lines/lines.test.ts  one file of tests
 *   node scripts/run.js scripts/walk.ts typing             one walk through the real window
 *   node scripts/run.js scripts/corpus.ts book.xlsx        one workbook through a person's work
 */
import { run, setUp } from './setup.js';

const [file, ...rest] = process.argv.slice(2);
if (file === undefined) {
  console.error('Name one of the project’s files: node scripts/run.js FILE [ARGUMENT …]');
  process.exit(2);
}
process.exit(run(setUp(), file, rest));
