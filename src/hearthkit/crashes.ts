/**
 * Reports of what went wrong in a run, for the person to look at or hand on. They are written down on this machine and
 * nowhere else.
 */

export type CrashReport = {
  readonly at: string;
  readonly app: string;
  readonly version: string;
  readonly platform: string;
  /** The part of the program that met the error. */
  readonly where: string;
  /** The program ended with it. */
  readonly fatal: boolean;
  readonly name: string;
  readonly message: string;
  readonly stack: string | null;
};

type CrashReporterOptions = {
  readonly appName: string;
  readonly appVersion: string;
  /** Stores one report. */
  readonly writer: (report: CrashReport) => void;
  /** Deletes every stored report. */
  readonly clear: () => void;
  /** Nothing is ever sent. */
  readonly sender?: null;
};

/** An error met over and over fills neither the memory nor the disk. */
const MOST_IN_A_RUN = 200;

export class CrashReporter {
  readonly #options: CrashReporterOptions;
  #kept: CrashReport[] = [];

  constructor(options: CrashReporterOptions) {
    this.#options = options;
  }

  /** Writes a report of the error. Never throws: a report that cannot be kept must not hide what it tells of. */
  record(error: unknown, { where, fatal = false }: { readonly where: string; readonly fatal?: boolean }): void {
    if (this.#kept.length >= MOST_IN_A_RUN && !fatal) return;
    const known = error instanceof Error ? error : new Error(String(error));
    const report: CrashReport = {
      at: new Date().toISOString(),
      app: this.#options.appName,
      version: this.#options.appVersion,
      platform: `${process.platform} ${process.arch}`,
      where,
      fatal,
      name: known.name,
      message: known.message,
      stack: known.stack ?? null,
    };
    this.#kept.push(report);
    try {
      this.#options.writer(report);
    } catch {}
  }

  /** The reports of this run that have not been discarded. */
  pending(): readonly CrashReport[] {
    return this.#kept;
  }

  discardAll(): void {
    this.#kept = [];
    this.#options.clear();
  }
}
