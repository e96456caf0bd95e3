/** The crash log: reports of what went wrong, one JSON object a line, kept on this machine and never sent. */
import { appendFileSync, rmSync } from 'node:fs';
import { CrashReporter } from '../hearthkit/crashes.ts';

const APP_NAME = 'QuorvelCalvora';

export function initCrashReporter(logPath: string, appVersion: string): CrashReporter {
  return new CrashReporter({
    appName: APP_NAME,
    appVersion,
    writer: report => appendFileSync(logPath, `${JSON.stringify(report)}\n`),
    clear: () => rmSync(logPath, { force: true }),
    sender: null,
  });
}

/** An error nobody caught ends the process as it would have; a promise nobody heard does not. Both are written down. */
export function watchProcess(reporter: CrashReporter): void {
  process.on('uncaughtExceptionMonitor', error => reporter.record(error, { where: 'main', fatal: true }));
  process.on('unhandledRejection', reason => reporter.record(reason, { where: 'main' }));
}
