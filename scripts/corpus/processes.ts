/**
 * Workbooks worked on in several processes side by side. One that stops its process or never ends costs that process
 * alone: it is reported as a fault of the workbook, and another process goes on with the rest.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { join } from 'node:path';
import { type BookReport, type BookTask, NOTHING_DONE, type Stage, type WorkerMessage } from './types.ts';

export type ProcessOptions = {
  readonly side: number;
  /** How long one stage of a workbook may take, in seconds. */
  readonly patience: number;
  readonly done: (report: BookReport) => void;
};

export async function workAll(tasks: readonly (BookTask & { readonly name: string })[], options: ProcessOptions) {
  const waiting = [...tasks];
  const line = async (): Promise<void> => {
    let worker: ChildProcess | null = null;
    for (let task = waiting.shift(); task !== undefined; task = waiting.shift()) {
      worker ??= fork(join(import.meta.dirname, 'worker.ts'), { stdio: ['ignore', 'ignore', 'pipe', 'ipc'] });
      const { report, alive } = await one(worker, task, options.patience);
      if (!alive) worker = null;
      options.done(report);
    }
    worker?.disconnect();
  };
  await Promise.all(Array.from({ length: Math.min(options.side, tasks.length) }, line));
}

/** The error a process ended with: the line that names it, not the code around it. */
const lastWords = (output: string): string =>
  output
    .split('\n')
    .find(line => /^\S*(?:Error|FATAL)\b.*:/.test(line))
    ?.trim() ?? 'no word of why';

function one(
  worker: ChildProcess,
  task: BookTask & { readonly name: string },
  patience: number,
): Promise<{ readonly report: BookReport; readonly alive: boolean }> {
  const started = performance.now();
  return new Promise(resolve => {
    let stage: Stage = 'open';
    let hangs = false;
    let output = '';
    let timer: NodeJS.Timeout;
    const wait = (): void => {
      clearTimeout(timer);
      timer = setTimeout(() => {
        hangs = true;
        worker.kill('SIGKILL');
      }, patience * 1000);
    };
    const hear = (chunk: Buffer): void => {
      output = (output + chunk.toString('utf8')).slice(-20_000);
    };
    const end = (report: BookReport, alive: boolean): void => {
      clearTimeout(timer);
      worker.off('message', message).off('close', stopped);
      worker.stderr?.off('data', hear);
      resolve({ report, alive });
    };
    const message = (told: WorkerMessage): void => {
      if ('report' in told) end(told.report, true);
      else {
        stage = told.stage;
        wait();
      }
    };
    const stopped = (): void => {
      const fault = hangs
        ? `does not end (stage "${stage}", ${patience} s)`
        : `stops the program (stage "${stage}"): ${lastWords(output)}`;
      const seconds = (performance.now() - started) / 1000;
      end({ ...NOTHING_DONE, name: task.name, seconds, faults: [fault] }, false);
    };
    worker.on('message', message).on('close', stopped);
    worker.stderr?.on('data', hear);
    wait();
    worker.send(task);
  });
}
