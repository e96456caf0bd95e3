/** What a run of the program checking itself is handed, and what each of its walks is. */
import type { OpenAnswer } from '../../bridge/types.ts';
import type { DesktopWindow, Rectangle } from '../../desktop/types.ts';
import type { SmokeRun } from '../../hearthkit/smoke.ts';
import type { SmokeContext } from './context.ts';

type Say = (ok: boolean, label: string, detail?: unknown) => void;

/** What every walk is given. */
export type FamilyKit = {
  readonly ctx: SmokeContext;
  readonly win: DesktopWindow;
  /** Runs a script in the page and answers its value. */
  readonly js: <Value = unknown>(script: string) => Promise<Value>;
  readonly say: Say;
  readonly smoke: SmokeRun;
  /** Keeps a picture of the window, or of a part of it. */
  readonly shot: (name: string, part?: Rectangle) => Promise<void>;
  /** The run's own folder: a workbook that a walk changes is copied here first. */
  readonly scratch: string;
  readonly openAndDraw: (name: string) => Promise<OpenAnswer>;
  /** One numbered step of the walk: what is done and what is checked. */
  readonly step: (number: number, act: () => Promise<void>) => Promise<void>;
};

export type Walk = (kit: FamilyKit) => Promise<void>;

export type { OpenAnswer };
