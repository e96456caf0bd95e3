/** The process that works on workbooks, one after another as they are handed to it. */
import type { BookTask, WorkerMessage } from './types.ts';
import { workThrough } from './workbook.ts';

const tell = (message: WorkerMessage): void => void process.send?.(message);

process.on('message', (task: BookTask) => tell({ report: workThrough(task, stage => tell({ stage })) }));
// Whoever handed the workbooks out is gone.
process.on('disconnect', () => process.exit());
