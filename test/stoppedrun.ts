/**
 * A run of the program to be ended from outside in the middle of its work: opens the workbook named, types a value and most
 * of another, says so, and waits. Started by a check, with the data folder, the documents folder and the workbook as its
 * arguments.
 */
import { handsOn } from './hands.ts';
import { startProgram } from './program.ts';

const [data = '', documents = '', workbook = ''] = process.argv.slice(2);
const { window, pick } = await startProgram({ data, documents, remove: () => {} });
const { until, pressCell, write, keys } = handsOn(window.driver);
await until('window.__calvora');
window.send('qor:menu-action', { action: 'open-workbook' });
await pick(workbook);
await until('__calvora.sheetView && __calvora.grid.visible');
await pressCell(1, 1);
await write('not lost');
await keys('Enter');
await pressCell(2, 2);
await write('half a te');
// What is typed for long is written down as it grows.
await until('__calvora.changes.length === 1');
await new Promise(resolve => setTimeout(resolve, 2500));
console.log('typed');
