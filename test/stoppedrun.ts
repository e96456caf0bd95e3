/**
 * A run of the program to be ended from outside in the middle of its work: opens the workbook named, types a value, says
 * so, and waits. Started by a check, with the data folder, the documents folder and the workbook as its arguments.
 */
import { startProgram } from './program.ts';

const [data = '', documents = '', workbook = ''] = process.argv.slice(2);
const { page, pick } = await startProgram({ data, documents, remove: () => {} });
const opening = page<{ readonly bookId: number }>('qor.openWorkbook()');
await pick(workbook);
const { bookId } = await opening;
const typed = await page<{ readonly ok: boolean }>(`qor.type(${bookId}, 0, 'A1', 'not lost')`);
console.log(typed.ok ? 'typed' : 'refused');
