/** What a run of the program checking itself is handed, and what each of its walks is. */
import type { OpenAnswer, StartRow, WaitingRow } from '../../bridge/types.ts';
import type { DesktopWindow } from '../../desktop/types.ts';
import type { SmokeRun } from '../../hearthkit/smoke.ts';
import type { Answered, Instead as DefaultsInstead } from '../defaults.ts';
import type { Instead, Questions } from '../dialogs.ts';
import type { Trusted } from '../macrotrust.ts';
import type { Outlets } from '../operations/types.ts';
import type { Session } from '../session/index.ts';
import type { Updater } from '../updater/policy.ts';

/**
 * The program from a check's side: its own operations, and the answers given in a person's stead. An answer stands until
 * another is set; the normal start sets none.
 */
export type SmokeContext = {
  /** Starts the whole program; resolves with its window once the start screen has loaded. */
  readonly boot: () => Promise<DesktopWindow>;
  /** Tells the page nothing: `show` does. */
  readonly openPath: (path: string) => Promise<OpenAnswer>;
  readonly createWorkbookAt: (target: string, bytes?: Uint8Array | null) => Promise<OpenAnswer>;
  readonly startScreen: () => Promise<readonly StartRow[]>;
  readonly mayLeave: () => Promise<boolean>;
  readonly workWaiting: () => readonly WaitingRow[];
  readonly putBack: (id: string) => Promise<OpenAnswer>;
  readonly setConfirm: (answer: Questions['confirmUnsaved']) => void;
  readonly setConfirmJoin: (answer: Questions['confirmJoin']) => void;
  readonly setConfirmList: (answer: Questions['confirmList']) => void;
  readonly setConfirmAlone: (answer: Questions['confirmAlone']) => void;
  readonly setConfirmTextNumbers: (answer: Questions['confirmTextNumbers']) => void;
  readonly setConfirmReplace: (answer: Questions['confirmReplace']) => void;
  readonly setConfirmLetters: (answer: Questions['confirmLetters']) => void;
  readonly setConfirmLostLetters: (answer: Questions['confirmLostLetters']) => void;
  readonly setConfirmTextSave: (answer: Questions['confirmTextSave']) => void;
  readonly setConfirmDropMacros: (answer: Questions['confirmDropMacros']) => void;
  readonly setConfirmMacros: (answer: Questions['confirmMacros']) => void;
  /** Where a PDF copy goes, in place of the picker; null asks again. */
  readonly setPdfTarget: (target: Outlets['pdfTarget']) => void;
  /** What printing answers once the pages are drawn: none reaches a printer. Null asks for one again. */
  readonly setPrintStop: (stop: Outlets['printStop']) => void;
  readonly setTemplateTarget: (answer: Instead['templateTarget']) => void;
  /** Where files are written; null for the window's own picker again. */
  readonly setSavePicker: (answer: Questions['choosePlace'] | null) => void;
  /** The paper of this computer's printer; null for the A4 that the run has. */
  readonly setPrinter: (
    paper: { readonly paperSize: number; readonly orientation: 'portrait' | 'landscape' } | null,
  ) => void;
  /** The workbooks whose macros may run, the newest first. */
  readonly trustedMacros: () => readonly Trusted[];
  /** Takes the computer for one with Windows, and fetches nothing by itself. */
  readonly updater: () => Updater;
  /** Whether to ask to be the program for spreadsheets; null asks the system again, whose registry is empty here. */
  readonly setDefaultAsk: (answer: DefaultsInstead['ask']) => void;
  /** Takes the address of Windows' own page, in place of opening it. */
  readonly setDefaultPageOpener: (open: DefaultsInstead['open']) => void;
  /** What the person answered that question. */
  readonly defaultAnswer: () => Answered | null;
  readonly books: ReadonlyMap<number, Session>;
  /** The data folder, where the journals are. */
  readonly journalsIn: string;
  /** What the page logged as warnings and errors since before it began to load. */
  readonly faults: readonly string[];
  /** The facts of the computer that were set for the run, in words. */
  readonly facts: string;
  /** Ends the program and removes what it kept. Never throws. */
  readonly end: () => Promise<void>;
};

type Say = (ok: boolean, label: string, detail?: unknown) => void;

/** What every walk is given. */
export type FamilyKit = {
  readonly ctx: SmokeContext;
  readonly win: DesktopWindow;
  /** Runs a script in the page and answers its value. */
  readonly js: <Value = unknown>(script: string) => Promise<Value>;
  readonly say: Say;
  readonly smoke: SmokeRun;
  readonly shoot: (window: DesktopWindow) => () => Promise<Uint8Array>;
  /** The run's own folder: a workbook that a walk changes is copied here first. */
  readonly scratch: string;
  readonly openAndDraw: (name: string) => Promise<OpenAnswer>;
  /** One numbered step of the walk: what is done and what is checked. */
  readonly step: (number: number, act: () => Promise<void>) => Promise<void>;
};

export type Walk = (kit: FamilyKit) => Promise<void>;

export type { OpenAnswer };
