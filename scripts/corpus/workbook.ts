/** One workbook through everything that a person's work on it asks for, from opening it to the very bytes it had. */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { openSession, type Session } from '../../src/main/session/index.ts';
import { railOf } from '../../src/main/session/steps.ts';
import { EN_US } from '../../src/xlsx/numbers/numfmt.ts';
import { calculator } from '../../src/xlsx/rail/frame.ts';
import { openRail } from '../../src/xlsx/rail/index.ts';
import { textOf } from '../../src/xlsx/read/parts.ts';
import { openWorkbook } from '../../src/xlsx/read/workbook.ts';
import { answersOf } from './answers.ts';
import { changeAll } from './changes.ts';
import { chartsOf } from './charts.ts';
import { newFaults } from './checked.ts';
import { formulasOf } from './formulas.ts';
import { knownDifferences } from './known.ts';
import { SCALE, sentOf, sentOtherwise } from './screens.ts';
import { type BookReport, type BookTask, NOTHING_DONE, type Stage } from './types.ts';

/** `stage` is told before each step, so that whoever waits knows where a workbook hangs. */
export function workThrough(task: BookTask, stage: (stage: Stage) => void): BookReport {
  const started = performance.now();
  const name = basename(task.path);
  // `folder` must not be the workbook's own folder: this path is written, saved over and at the
  // end removed.
  const filePath = join(task.folder, name);
  const seconds = (): number => (performance.now() - started) / 1000;

  stage('open');
  const original = new Uint8Array(readFileSync(task.path));
  writeFileSync(filePath, original);
  const opened = opening(filePath);
  // A string is the refusal in words. It goes into `refused` and not into `faults`, so a workbook
  // that does not open is reported without a fault.
  if (typeof opened === 'string') return { ...NOTHING_DONE, name, refused: opened, seconds: seconds() };
  const session = opened;

  stage('draw');
  // Taken before `changeAll` touches the session, because the state after undoing is held to it.
  const asOpened = sentOf(session.prep);
  // The report has one list of faults for the whole workbook, so those of the charts are split off
  // here and joined with those of the changes below.
  const { faults: drawnAmiss, ...charts } = chartsOf(session.prep);

  stage('work out');
  const { sheets, pkg, workbookPart } = session.book;
  const known = knownDifferences(original, textOf(pkg.read(workbookPart)));
  // Held to the file's own answers, whoever worked them out.
  const rail = session.answered === null ? railOf(session) : openRail(session.options.book, session.options);
  const formulas = formulasOf(calculator(rail.state), sheets, known, task.list);
  const answers = session.answered === null ? null : answersOf(session);

  stage('change');
  const { changes, refusals, faults: amiss } = changeAll(session);
  const faults = [...drawnAmiss, ...amiss];
  let checked = false;
  // With no change standing there is nothing to save or undo: the later stages are skipped and
  // `checked` stays false.
  if (session.changes().length > 0) {
    stage('save');
    const saved = session.save();
    if (saved.saved) {
      stage('check');
      // An empty list of checkers leaves this false, though the package was saved.
      checked = task.checkers.length > 0;
      faults.push(...newFaults(task.checkers, filePath, task.path));
      stage('reopen');
      // Has to come before undoing: the session still holds its changes, as the saved file should,
      // and `undoFaults` saves over that same file.
      faults.push(...reopenFaults(session, filePath));
    } else faults.push(`is not saved: ${saved.says}`);
    stage('undo');
    // Done even where the save was refused, since the changes still stand in the session.
    faults.push(...undoFaults(session, filePath, original));
    const after = sentOtherwise(asOpened, sentOf(session.prep));
    if (after !== null) faults.push(`shows something else after everything was undone: ${after}`);
  }
  rmSync(filePath, { force: true });
  return {
    name,
    refused: null,
    sheets: sheets.length,
    formulas,
    answers,
    charts,
    changes,
    refusals,
    checked,
    faults,
    seconds: seconds(),
  };
}

/** The workbook as the program opens it, or the sentence that refuses it. */
function opening(filePath: string): Session | string {
  const bytes = new Uint8Array(readFileSync(filePath));
  const book = openWorkbook(bytes);
  if (!book.ok) return book.why;
  return openSession({
    filePath,
    bytes,
    book,
    locale: EN_US,
    typing: {},
    codeFor: () => null,
    dpr: SCALE,
    userName: 'Ada',
  });
}

/** The saved file, opened afresh, is sent to the page as the open one is. */
function reopenFaults(session: Session, filePath: string): readonly string[] {
  const again = opening(filePath);
  if (typeof again === 'string') return [`does not open again: ${again}`];
  // Both sides are in the changed state here, so a difference comes from saving or reading and not
  // from the changes themselves.
  const otherwise = sentOtherwise(sentOf(session.prep), sentOf(again.prep));
  return otherwise === null ? [] : [`reads back otherwise than it stood: ${otherwise}`];
}

/**
 * Takes back every change, saves over the copy and compares the bytes; the first thing amiss is
 * the only one returned.
 */
function undoFaults(session: Session, filePath: string, original: Uint8Array): readonly string[] {
  const undone = session.undoAll();
  if (!undone.ok) return [`is not undone: ${undone.why}`];
  const back = session.save();
  // The bytes decide before the outcome of the save does: a refused save is no fault while the
  // copy holds exactly the original bytes.
  if (Buffer.compare(readFileSync(filePath), original) === 0) return [];
  return [back.saved ? 'is not the opened file after undoing' : `is not saved after undoing: ${back.says}`];
}
