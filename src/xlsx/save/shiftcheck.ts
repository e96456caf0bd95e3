/**
 * The check of one row or column change: every part as the changes before left it against the part as this one leaves it.
 *
 * Every part that the change can reach is looked at whether or not it changed, since one in which something should have
 * moved and did not is as wrong as one changed wrongly. What the change cannot reach must be the same text.
 */
import { cellsOf } from '../read/sheet.ts';
import { attr, findTags, prefixedAttr, readTag } from '../read/tags.ts';
import type { CellRecord, RowEntry } from '../read/types.ts';
import { entryName, relsFor, resolveTarget } from '../read/workbook.ts';
import { moveIndex } from '../write/refshift.ts';
import { sameName } from '../write/sheetnames.ts';
import type { LineChange } from '../write/types.ts';
import { shiftedSheetProblems } from './shiftedsheet.ts';
import {
  areaIn,
  formulaOf,
  movedFormula,
  movedRef,
  placeAfter,
  type ReadSheet,
  type ReadsChanged,
  readSheet,
  sameAttrs,
  sameHeld,
} from './shiftread.ts';
import { attributeSpan } from './skeleton.ts';
import {
  CHART_TYPE,
  cellRef,
  chainEntries,
  cutOut,
  elementsOf,
  type Found,
  formulaTexts,
  refParts,
  SHEET_FORMULAS,
  type Span,
  TABLE_TYPE,
  TYPES,
} from './text.ts';
import type { ReadBack, StepContext } from './types.ts';

const TABLE_FORMULAS = ['calculatedColumnFormula', 'totalsRowFormula'];
const TABLE_BLOCKS = ['table', 'autoFilter', 'sortState', 'sortCondition'];

export function stepProblems(step: StepContext): string[] {
  const { book, c, target, typeOf } = step;
  const { workbookPart } = book;
  const rels = relsFor(target.part);
  const own = new Map(
    relationsIn(step.before(rels), target.part).flatMap(({ type, to }) => (to === null ? [] : [[to, type] as const])),
  );
  const workbookRels = relsFor(workbookPart);
  const chain =
    relationsIn(step.before(workbookRels), workbookPart).find(({ type, to }) => to !== null && isChain(type))?.to ??
    null;
  const chainWent = chain !== null && step.before(chain) !== null && step.after(chain) === null;
  const others = new Map(
    book.sheets.flatMap(({ part, type, name }) =>
      part !== null && type === 'worksheet' ? [[part, name] as const] : [],
    ),
  );
  const onRef: ReadsChanged = sheet => sheet !== null && sheet.to === null && sameName(sheet.from, target.name);
  const onOwn: ReadsChanged = sheet => sheet === null || onRef(sheet);
  const unreached = (part: string): string =>
    `${part} changed, and a change to ${target.name}'s ${c.axis === 'row' ? 'rows' : 'columns'} does not reach it`;

  const problemsOf = (part: string): readonly string[] => {
    const type = typeOf(part);
    const reached =
      part === target.part ||
      part === chain ||
      part === workbookPart ||
      part === rels ||
      type === CHART_TYPE ||
      type === TABLE_TYPE ||
      others.has(part) ||
      own.has(part);
    if (!reached && step.untouched(part)) return [];
    const [was, now] = [step.before(part), step.after(part)];
    if (was === null) return now === null ? [] : [`${part} appeared, and a row or column change adds no part`];
    if (!reached && was === now) return [];
    if (part === target.part) {
      return shiftedSheetProblems(was, now ?? '', c, onOwn).map(phrase => `${target.name}: ${phrase}`);
    }
    if (part === chain) return chainProblems(part, was, now, c, target.sheetId);
    if (now === null) {
      return [`${part} went, and a row or column change takes away no part but an empty calculation chain`];
    }
    const sheet = others.get(part);
    if (sheet !== undefined) return readerProblems(sheet, was, now, c, onRef);
    if (part === workbookPart) {
      return formulaPartProblems('The defined names', was, now, ['definedName'], c, onRef);
    }
    if (type === CHART_TYPE) return formulaPartProblems(part, was, now, ['f'], c, onRef);
    const relation = own.get(part);
    if (type === TABLE_TYPE) {
      return relation === undefined
        ? formulaPartProblems(part, was, now, TABLE_FORMULAS, c, onRef)
        : tableProblems(part, was, now, c, onOwn);
    }
    if (relation?.endsWith('/comments')) return refPartProblems(part, was, now, ['comment'], c);
    if (relation?.endsWith('/vmlDrawing')) return boxProblems(part, was, now, c);
    if (relation !== undefined) return was === now ? [] : [unreached(part)];
    if (part === rels) return linkProblems(part, was, now, step.after(target.part) ?? '');
    if (chainWent && (part === workbookRels || part === TYPES)) return leavingProblems(part, was, now, chain);
    return [unreached(part)];
  };
  return step.parts.flatMap(problemsOf);
}

// ---- Relationships --------------------------------------------------------------------------------------------------------

const isChain = (type: string): boolean => type.endsWith('/calcChain');

type Relation = { readonly type: string; readonly to: string | null };

/** A part's relationships: the type and, for one inside the package, the part it names. */
const relationsIn = (text: string | null, source: string): readonly Relation[] =>
  findTags(text ?? '', 'Relationship').map(tag => ({
    type: attr(tag, 'Type') ?? '',
    to: attr(tag, 'TargetMode') === 'External' ? null : resolveTarget(source, attr(tag, 'Target') ?? ''),
  }));

/** The relationships of the sheet that changed: those of links whose cells were deleted may go. */
function linkProblems(part: string, was: string, now: string, sheet: string): string[] {
  const byId = (text: string): ReadonlyMap<string, ReadonlyMap<string, string>> =>
    new Map(findTags(text, 'Relationship').map(tag => [attr(tag, 'Id') ?? '', tag.attrs]));
  const [before, after] = [byId(was), byId(now)];
  const linked = new Set(findTags(sheet, 'hyperlink').map(tag => prefixedAttr(tag, 'id')));
  const problems: string[] = [];
  for (const [id, attrs] of before) {
    const got = after.get(id);
    if (got !== undefined) {
      if (JSON.stringify([...attrs]) !== JSON.stringify([...got])) {
        problems.push(`${part}: the relationship ${id} changed`);
      }
    } else if (!attrs.get('Type')?.endsWith('/hyperlink') || linked.has(id)) {
      problems.push(`${part}: the relationship ${id} went, and it was not a deleted link's`);
    }
  }
  if ([...after.keys()].some(id => !before.has(id))) {
    problems.push(`${part}: it has a relationship it did not have`);
  }
  return problems;
}

const around = (text: string, entries: readonly Found[]): string =>
  cutOut(
    text,
    entries.map(({ start, end }) => [start, end]),
  );

/** The workbook's relationships or the content types once the calculation chain has gone. */
function leavingProblems(part: string, was: string, now: string, chain: string): string[] {
  const local = part === TYPES ? 'Override' : 'Relationship';
  const [old, got] = [elementsOf(was, local), elementsOf(now, local)];
  const names = ({ text }: Found): boolean => {
    const tag = readTag(text, 0);
    return part === TYPES ? entryName(attr(tag, 'PartName')) === chain : isChain(attr(tag, 'Type') ?? '');
  };
  const left = old.filter(entry => !names(entry));
  const same =
    left.length === got.length &&
    left.every((entry, at) => entry.text === got[at]?.text) &&
    around(was, old) === around(now, got);
  return same ? [] : [`${part} changed in more than the calculation chain going`];
}

// ---- Another sheet ------------------------------------------------------------------------------------------------------------

/** Whether a text may name a sheet at all; markup may spell the "!" as a reference. */
const namesSheets = (text: string): boolean => text.includes('!') || /&#(?:33|x21);/i.test(text);

/** Another sheet's cells stay as they are, but for where their formulas read. */
function readerProblems(name: string, was: string, now: string, change: LineChange, reads: ReadsChanged): string[] {
  if (was === now && !namesSheets(was)) return [];
  const [before, after] = [readSheet(was), readSheet(now)];
  const problems: string[] = [];
  const rowsOf = ({ text, scan }: ReadSheet): readonly string[] =>
    scan.rows.map(row => JSON.stringify([row.r, ...(readTag(text, row.tag)?.attrs ?? [])]));
  const [rows, rowsNow] = [rowsOf(before), rowsOf(after)];
  const sameRows = rows.length === rowsNow.length && rows.every((row, at) => row === rowsNow[at]);
  let moved = before.scan.rows.length !== after.scan.rows.length;
  for (const [at, row] of before.scan.rows.entries()) {
    const other = after.scan.rows[at];
    if (other === undefined) break;
    const found = readerRow(before, after, row, other, change, reads);
    if (found === null) moved = true;
    else for (const phrase of found) problems.push(`${name}!${phrase}`);
  }
  if (moved) problems.unshift(`${name}: its cells are not the ones it had`);
  if (!sameRows) problems.push(`${name}: its rows changed`);

  const formulas = (side: ReadSheet): readonly Found[] => formulaTexts(side.text, SHEET_FORMULAS, side.scan.data.end);
  const rest = (side: ReadSheet, inside: readonly Found[]): string =>
    cutOut(side.text, [
      [side.scan.data.start, side.scan.data.end],
      ...inside.map(({ start, end }): Span => [start, end]),
    ]);
  const [rules, rulesNow] = [formulas(before), formulas(after)];
  if (rules.length !== rulesNow.length || rest(before, rules) !== rest(after, rulesNow)) {
    problems.push(`${name}: something besides where its formulas read changed`);
  } else if (!rules.every(({ text }, at) => movedFormula(text, rulesNow[at]!.text, change, reads))) {
    problems.push(`${name}: a rule's or dropdown's formula does not read what it did`);
  }
  return problems;
}

/** One row of another sheet; null when its cells are not the ones it had. */
function readerRow(
  before: ReadSheet,
  after: ReadSheet,
  row: RowEntry,
  other: RowEntry,
  change: LineChange,
  reads: ReadsChanged,
): readonly string[] | null {
  const text = before.text.slice(row.start, row.end);
  const same = row.r === other.r && text === after.text.slice(other.start, other.end);
  // A copy of a shared formula may read a sheet that only the group's first cell names.
  if (same && !namesSheets(text) && !text.includes('shared')) return [];
  const cells = cellsOf(before.text, row);
  const cellsNow = cellsOf(after.text, other);
  if (cells.length !== cellsNow.length || cells.some(({ ref }, at) => ref !== cellsNow[at]?.ref)) return null;
  return cells.flatMap((cell, at) => readerCell(before, after, cell, cellsNow[at] as CellRecord, change, reads) ?? []);
}

function readerCell(
  before: ReadSheet,
  after: ReadSheet,
  old: CellRecord,
  got: CellRecord,
  change: LineChange,
  reads: ReadsChanged,
): readonly string[] | null {
  if (!sameHeld(before, old, after, got) || (old.f === null) !== (got.f === null)) {
    return [`${old.ref} changed in more than where its formula reads`];
  }
  if (old.f === null) return null;
  const [formula, formulaNow] = [formulaOf(before, old), formulaOf(after, got)];
  if (formula === null || formulaNow === null) return null;
  const problems: string[] = [];
  const [own, ownNow] = [formula.own, formulaNow.own];
  if (own === null || ownNow === null || !movedFormula(own, ownNow, change, reads)) {
    problems.push(`${old.ref}'s formula does not read what it did`);
  }
  const kind = formula.kind === formulaNow.kind || (formula.kind === 'shared' && formulaNow.kind === 'normal');
  const array = formula.kind !== 'array' || formula.attrs.get('ref') === formulaNow.attrs.get('ref');
  if (!kind || !array || !sameAttrs(formula.attrs, formulaNow.attrs, ['t', 'si', 'ref'])) {
    problems.push(`${old.ref}'s formula changed in more than where it reads`);
  }
  return problems;
}

// ---- Parts with formulas and parts with addresses ---------------------------------------------------------------------------------

function formulaPartProblems(
  name: string,
  was: string,
  now: string,
  locals: readonly string[],
  change: LineChange,
  reads: ReadsChanged,
): string[] {
  const [old, got] = [formulaTexts(was, locals), formulaTexts(now, locals)];
  if (old.length !== got.length || around(was, old) !== around(now, got)) {
    return [`${name} changed in more than where its formulas read`];
  }
  const moved = old.every(({ text }, at) => movedFormula(text, got[at]!.text, change, reads));
  return moved ? [] : [`${name}: a formula does not read what it did`];
}

function refPartProblems(
  part: string,
  was: string,
  now: string,
  locals: readonly string[],
  change: LineChange,
): string[] {
  const refsIn = (text: string): { readonly refs: readonly (string | null)[]; readonly rest: string } => {
    const tags = locals.flatMap(local => findTags(text, local)).filter(tag => tag.attrs.has('ref'));
    const rest = cutOut(
      text,
      tags.flatMap(tag => {
        const span = attributeSpan(text, tag, 'ref');
        return span === null ? [] : [span];
      }),
    );
    return { refs: tags.map(tag => attr(tag, 'ref')), rest };
  };
  const [old, got] = [refsIn(was), refsIn(now)];
  if (old.refs.length !== got.refs.length || old.rest !== got.rest) {
    return [`${part} changed in more than where it is`];
  }
  const moved = old.refs.every((ref, at) => movedRef(ref, got.refs[at] ?? null, change));
  return moved ? [] : [`${part} is not where the change puts it`];
}

/** A table of the sheet that changed: it moves, and its formulas read what they did. */
function tableProblems(part: string, was: string, now: string, change: LineChange, reads: ReadsChanged): string[] {
  const [old, got] = [formulaTexts(was, TABLE_FORMULAS), formulaTexts(now, TABLE_FORMULAS)];
  const problems = refPartProblems(part, around(was, old), around(now, got), TABLE_BLOCKS, change);
  const same =
    old.length === got.length && old.every(({ text }, at) => movedFormula(text, got[at]!.text, change, reads));
  return same ? problems : [...problems, `${part}: a formula does not read what it did`];
}

// ---- The notes' boxes ----------------------------------------------------------------------------------------------------------------

const PLACED_BY = ['x:Row', 'x:Column', 'x:Anchor'] as const;

/** What an element of this written name holds; null for none. */
function heldIn(
  text: string,
  name: string,
): { readonly start: number; readonly end: number; readonly text: string } | null {
  const tag = findTags(text, name.slice(2)).find(one => one.name === name && !one.empty);
  const end = tag === undefined ? -1 : text.indexOf(`</${name}`, tag.end);
  return tag === undefined || end < 0 ? null : { start: tag.end, end, text: text.slice(tag.end, end) };
}

function boxProblems(part: string, was: string, now: string, change: LineChange): string[] {
  const shapes = (text: string): Found[] =>
    elementsOf(text, 'shape').filter(({ text: shape }) => shape.startsWith('<v:shape'));
  const [old, got] = [shapes(was), shapes(now)];
  if (old.length !== got.length || around(was, old) !== around(now, got)) {
    return [`${part} changed in more than its notes`];
  }
  for (const [at, { text }] of old.entries()) {
    const problem = boxProblem(text, got[at]!.text, change);
    if (problem !== null) return [`${part}: ${problem}`];
  }
  return [];
}

function boxProblem(was: string, now: string, change: LineChange): string | null {
  const shell = (text: string): string =>
    cutOut(
      text,
      PLACED_BY.flatMap(name => {
        const held = heldIn(text, name);
        return held === null ? [] : [[held.start, held.end] as const];
      }),
    );
  if (shell(was) !== shell(now)) return 'a note changed in more than where it is';
  const numberOf = (text: string, name: string): number | null => {
    const held = heldIn(text, name)?.text.trim();
    return held === undefined || !/^\d+$/.test(held) ? null : Number(held);
  };
  const [along, across] = change.axis === 'row' ? (['x:Row', 'x:Column'] as const) : (['x:Column', 'x:Row'] as const);
  const line = numberOf(was, along);
  const to = line === null ? null : moveIndex(line + 1, change);
  if (
    line === null ||
    to === null ||
    numberOf(now, along) !== to - 1 ||
    numberOf(was, across) !== numberOf(now, across)
  ) {
    return 'a note is not with its cell';
  }
  const boxOf = (text: string): readonly string[] | null =>
    heldIn(text, 'x:Anchor')
      ?.text.split(',')
      .map(number => number.trim()) ?? null;
  const [box, boxNow] = [boxOf(was), boxOf(now)];
  if (box === null || boxNow === null || box.length !== boxNow.length) {
    return heldIn(was, 'x:Anchor')?.text === heldIn(now, 'x:Anchor')?.text ? null : "a note's box changed";
  }
  const edges = change.axis === 'row' ? [2, 6] : [0, 4];
  const by = to - 1 - line;
  const right = box.every((number, at) =>
    by !== 0 && edges.includes(at) ? Number(number) + by === Number(boxNow[at]) : number === boxNow[at],
  );
  return right ? null : "a note's box is not where the change puts it";
}

// ---- The calculation chain --------------------------------------------------------------------------------------------------------------

function chainProblems(
  part: string,
  was: string,
  now: string | null,
  change: LineChange,
  sheetId: number | null,
): string[] {
  const wanted = chainEntries(was).flatMap(entry => {
    const { sheet, ref } = entry;
    if (sheet === null || sheet !== sheetId || areaIn(ref) === null) return [{ entry, ref }];
    const [row, col] = refParts(ref);
    const to = placeAfter({ row, col }, change);
    return to === null ? [] : [{ entry, ref: cellRef(to.row, to.col) }];
  });
  if (now === null) return wanted.length === 0 ? [] : [`${part} went, with formulas left in it`];
  const got = chainEntries(now);
  if (wanted.length === 0 && chainEntries(was).length > 0) {
    return [`${part} is still there, with no formula left for it`];
  }
  if (got.length !== wanted.length) return [`${part} holds ${got.length} entries, and should hold ${wanted.length}`];
  const attrsOf = ({ text }: Found): ReadonlyMap<string, string> => readTag(text, 0)?.attrs ?? new Map();
  const same = wanted.every(({ entry, ref }, at) => {
    const other = got[at]!;
    return entry.sheet === other.sheet && ref === other.ref && sameAttrs(attrsOf(entry), attrsOf(other), ['r', 'i']);
  });
  if (!same) return [`${part} is not the chain the change leaves`];
  return around(was, chainEntries(was)) === around(now, got) ? [] : [`${part} changed outside its entries`];
}

export const shiftReadBack: ReadBack = { kinds: ['shift'], step: stepProblems };
