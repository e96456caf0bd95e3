/**
 * The workbook's macros: listed with their code, one run, and a module's code put in. A run is one change on the list,
 * whatever it did; one that is refused or fails leaves everything as it was.
 */

import type { MacrosView } from '../../../../bridge/types.ts';
import { memoryFrom, memoryText } from '../../../../xlsx/macro/memory.ts';
import { readProject } from '../../../../xlsx/macro/project.ts';
import { runMacro } from '../../../../xlsx/macro/run.ts';
import type { MacroPlace, MacroStart } from '../../../../xlsx/macro/types.ts';
import { cellRef } from '../../../../xlsx/rail/areas.ts';
import { areaText, oneCell } from '../../../../xlsx/read/areas.ts';
import { readRels } from '../../../../xlsx/read/workbook.ts';
import { fingerprintOf } from '../../../disk.ts';
import { blockIn, cellIn } from '../../addresses.ts';
import { fromOutside } from '../../calls.ts';
import { done, railOf, refused } from '../../steps.ts';
import type { Made, Refusal, SessionAnswer, SessionState } from '../../types.ts';
import { SessionHost } from './host.ts';

/** What variables keep from run to run, as text: it is written down with every run. */
const MOST_KEPT = 1_000_000;

/** The macro project as it stands: none, one that the file lacks, or its bytes. */
export const projectIn = ({ prep }: Pick<SessionState, 'prep'>): Project => projectOf(prep.book);

type Project = Uint8Array | 'none' | 'missing';

function projectOf({ pkg, workbookPart }: Pick<SessionState['book'], 'pkg' | 'workbookPart'>): Project {
  const named = [...readRels(pkg, workbookPart).values()].find(
    ({ type, external }) => type.endsWith('/vbaProject') && !external,
  );
  if (named === undefined) return 'none';
  return pkg.has(named.target) ? pkg.read(named.target) : 'missing';
}

function macros(session: SessionState): MacrosView | Refusal {
  const bytes = projectIn(session);
  if (bytes === 'none') return { ok: true, none: true, locked: false, macros: [], modules: [] };
  if (bytes === 'missing') return refused('Its macro project is missing from the file.');
  const project = readProject(bytes);
  if (!project.ok) return refused(project.why);
  const { locked, modules } = project;
  return {
    ok: true,
    none: false,
    locked,
    macros: project.macros.map(({ label, module, name, at, end }) => ({
      ...{ label, module, name },
      ...(locked || at === undefined || end === undefined ? {} : { at, end }),
    })),
    modules: modules.map(({ name, kind, code }) => ({ name, kind, code: locked ? null : code })),
  };
}

/** The marks that trust is kept by, of the code as it is now and as it was opened; none without macros. */
function macroMarks({ prep, book }: SessionState): readonly string[] {
  const marks = [prep.book, book]
    .map(projectOf)
    .flatMap(bytes => (typeof bytes === 'string' ? [] : fingerprintOf(bytes)));
  return [...new Set(marks)];
}

// ---- Code ---------------------------------------------------------------------------------------------------------------

const MODULE_NAME = /^[A-Za-z][A-Za-z0-9_]{0,30}$/;

function changeCode(session: SessionState, module: unknown, words?: unknown): SessionAnswer<{ module: string }> {
  const asked = (typeof module === 'object' && module !== null ? module : {}) as Readonly<Record<string, unknown>>;
  const [name, code] = [String(asked['name'] ?? ''), String(asked['code'] ?? '')];
  if (!MODULE_NAME.test(name)) {
    return refused('A module’s name begins with a letter and has only letters, figures and _ in it — 31 at most.');
  }
  const answer = railOf(session).changeCode({ name, code }, String(words ?? `Changed the code of ${name}`));
  return answer.ok ? done(session, { module: name }) : refused(answer.why);
}

// ---- A run --------------------------------------------------------------------------------------------------------------

/** Where a macro left the chosen cells. */
type MacroEnd = { readonly sheet: number; readonly ref: string; readonly active: string };

function startOf({ prep }: SessionState, given: unknown): MacroStart {
  const { sheet, ref, active } = (typeof given === 'object' && given !== null ? given : {}) as Record<string, unknown>;
  const area = blockIn(ref) ?? oneCell(1, 1);
  return {
    sheet: Number.isInteger(sheet) && prep.book.sheets[sheet as number] !== undefined ? (sheet as number) : 0,
    area,
    active: cellIn(active) ?? { row: area.top, col: area.left },
  };
}

type Ran = { readonly ran: string; readonly changed: boolean; readonly chosen: MacroEnd };
/** With the line that the sentence names. */
type NotRun = Refusal & { readonly at?: MacroPlace };

function run(session: SessionState, label: unknown, given: unknown): (Made & Ran) | NotRun {
  const bytes = projectIn(session);
  if (typeof bytes === 'string') return refused('This workbook has no macros.');
  const project = readProject(bytes);
  if (!project.ok) return refused(project.why);
  if (project.locked) {
    return refused('Its code is locked with a password. This app does not read locked code, so it does not run it.');
  }
  const asked = String(label);
  const macro =
    project.macros.find(one => one.label === asked) ??
    project.macros.find(one => one.label.toLowerCase() === asked.toLowerCase());
  if (macro === undefined) return refused(`There is no macro ${asked} in this workbook.`);

  const mark = fingerprintOf(bytes);
  const { macroMemory } = session;
  const again = session.outside.supplied.length > 0;
  // Variables are emptied with every change of the code. A run made again starts from those it started from.
  const memory = memoryFrom(fromOutside(session, () => (macroMemory?.project === mark ? macroMemory.text : '')));
  const start = startOf(session, given);
  let ended = null as { readonly chosen: MacroEnd; readonly text: string } | null;
  let at: MacroPlace | undefined;
  const answer = railOf(session).together(`Ran the macro ${macro.label}`, () => {
    const ran = runMacro(project.modules, macro, new SessionHost(session, { again }), start, memory);
    if (!ran.ok) {
      at = ran.place;
      return ran;
    }
    const text = memoryText(ran.memory);
    if (text.length > MOST_KEPT) {
      return {
        ok: false,
        why: 'Its variables keep more from run to run than this app keeps, so the macro is not run.',
      };
    }
    const { sheet, area, active } = ran.state;
    ended = { text, chosen: { sheet, ref: areaText(area), active: cellRef(active.row, active.col) } };
    return { ok: true };
  });
  if (!answer.ok || ended === null) {
    return { ...refused(answer.ok ? 'That macro could not be run.' : answer.why), ...(at ? { at } : {}) };
  }
  const { chosen, text } = ended;
  session.macroMemory = text === '' ? null : { project: mark, text };
  const changed = answer.entry !== null;
  const extra = { ran: macro.label, changed, chosen, ...(changed ? { relayout: true } : {}) };
  return done(session, extra, { keepCopy: !changed, keepRedo: !changed });
}

export const macroMembers = { macros, macroMarks, changeCode, runMacro: run };
