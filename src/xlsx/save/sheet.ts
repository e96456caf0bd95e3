/**
 * Each worksheet as the rail says it now stands, held against the bytes the save would write: its columns, joined areas,
 * cells and rows may differ only as the standing changes say, and every other byte only where a feature claims it.
 */

import { original } from '../rail/state.ts';
import type { SheetInfo } from '../rail/types/state.ts';
import { addAll } from '../read/lists.ts';
import { scanSheet } from '../read/sheet.ts';
import { findTag, numberAttr } from '../read/tags.ts';
import type { ScannedSheet, TabColour, TagRecord } from '../read/types.ts';
import { readTabColor, storedTint, tabColorXml } from '../read/view.ts';
import { withOutlinePr, withPageSetUpPr, withTabColor } from '../write/sheetxml.ts';
import { cellProblems } from './cellpass.ts';
import { renamedFormula, renamedFormulas } from './cells.ts';
import { columnsProblem } from './looks.ts';
import { propertiesOf, skeletonOf } from './skeleton.ts';
import { cutOut, endOf, formulaTexts, foundAt, refOfArea, SHEET_FORMULAS, tabSelected } from './text.ts';
import type { BookCheck, Looks, ReadBack, SheetClaims, SheetWants, SkeletonCuts } from './types.ts';
import { wantsOf } from './wants.ts';

/** Every sheet in tab order. All of them are checked, whatever is found. */
export function sheetProblems(check: BookCheck, readBacks: readonly ReadBack[], looks: Looks): string[] {
  const wanted = wantsOf(check.rail);
  return check.now.flatMap(sheet => {
    const { part } = sheet;
    if (part === null || sheet.type !== 'worksheet') return [];
    const claims = readBacks.flatMap(one => one.sheet?.(check, sheet, part) ?? []);
    const wants = wanted(part);
    // Most sheets of a workbook: not written, and nothing to have been written for. Their text is not even read.
    const left = !check.changed.has(part) && !sheet.added && claims.length + check.map.size === 0;
    if (left && !asks(wants) && check.front.selected !== part && check.front.unselected !== part) return [];
    const was = startOf(check, sheet, part);
    const started = sheet.added
      ? readBacks
          .flatMap(one => one.newSheet?.(check, sheet, was) ?? [])
          .map(phrase => `the new sheet "${sheet.name}" ${phrase}`)
      : [];
    const written = { check, sheet, part, was, wants, claims, looks };
    const now = check.changed.has(part) ? check.after.text(part) : null;
    // Moved rows and columns were held to their changes already, and often nothing else happened to the sheet.
    const onlyMoved = check.frameChanged.has(part) && claims.length + check.map.size === 0 && now === was;
    const rest =
      now === null || onlyMoved
        ? unwrittenProblems({ ...written, now: was }, sheet.added && now === null)
        : writtenProblems({ ...written, now });
    return [...started, ...rest];
  });
}

/** The sheet as it stood before the changes made to it: as opened or as it was added, its rows and columns moved. */
function startOf({ before, frameTexts, rail }: BookCheck, sheet: SheetInfo, part: string): string {
  return sheet.added ? (frameTexts.get(part) ?? original(rail, part).text) : before.text(part);
}

// ---- A sheet that the save did not write -----------------------------------------------------------------------------------

function unwrittenProblems(sheet: WrittenSheet, added: boolean): string[] {
  const { check, part, was, wants, claims } = sheet;
  const { name } = sheet.sheet;
  const { map, front } = check;
  const problems: string[] = [];
  if (added) problems.push(`the new sheet "${name}" was not written`);
  // Changes may come to nothing: a row grouped and ungrouped, an answer that stays the same. So what stands as it was is
  // held to all that is asked of it.
  const unread = claims.some(one => one.written || (one.problems?.(was, was).length ?? 0) > 0);
  if (unread || (asks(wants) && writtenProblems(sheet).length > 0)) {
    const worked = wants.recalculated.size > 0 && wants.values.size === 0;
    problems.push(
      `${name} ${worked ? 'has recalculated formulas' : 'was meant to change'} and did not${worked ? ' change' : ''}`,
    );
  }
  if (map.size > 0 && formulaTexts(was, SHEET_FORMULAS).some(({ text }) => !renamedFormula(text, text, map))) {
    problems.push(`${name} still names a renamed sheet`);
  }
  return [...problems, ...tabProblems(name, part, was, front)];
}

/** Whether anything stands on a sheet that concerns its cells, rows or columns. */
const asks = (wants: SheetWants): boolean =>
  [wants.values, wants.emptied, wants.recalculated, wants.spilled, wants.whatIf].some(map => map.size > 0) ||
  [wants.widths, wants.shownCols, wants.colOutline, wants.rows, wants.fitted].some(map => map.size > 0) ||
  [wants.colLooks, wants.rowLooks, wants.joined, wants.separated].some(list => list.length > 0) ||
  [...wants.looks.values()].some(look => look.changes) ||
  wants.outlined ||
  wants.unlistedHidden !== null ||
  wants.summaryBelow !== null;

// ---- A sheet that it wrote ---------------------------------------------------------------------------------------------------

type WrittenSheet = {
  readonly check: Pick<BookCheck, 'map' | 'rich' | 'front'>;
  readonly sheet: Pick<SheetInfo, 'name'>;
  readonly part: string;
  readonly was: string;
  readonly now: string;
  readonly wants: SheetWants;
  readonly claims: readonly SheetClaims[];
  readonly looks: Looks;
};

/** The `sheetFormatPr` of a sheet that had none. */
const heightAdded = (was: ScannedSheet, now: string, { data }: ScannedSheet): TagRecord | null =>
  was.format.present ? null : findTag(now, 'sheetFormatPr', 0, data.start);

/** How deep the groups go is read beside it, and whether the sheet's rest is hidden. */
const saysOnly = (tag: TagRecord, height: number | null): boolean =>
  numberAttr(tag, 'defaultRowHeight') === height &&
  [...tag.attrs.keys()].every(name =>
    ['defaultRowHeight', 'zeroHeight', 'outlineLevelRow', 'outlineLevelCol'].includes(name),
  );

function writtenProblems({ check, sheet, part, was, now, wants, claims, looks }: WrittenSheet): string[] {
  const { name } = sheet;
  const { map, front, rich } = check;
  const problems: string[] = [];
  const say = (phrase: string): void => void problems.push(`${name}: ${phrase}`);
  const wasScan = scanSheet(was);
  const nowScan = scanSheet(now);

  const cuts = (what: 'ruled' | 'viewed' | 'papered'): boolean => claims.some(one => one.cuts?.[what] === true);
  const summary = wants.summaryBelow !== null && wants.summaryBelow !== wasScan.outline.summaryBelow;
  const tabbed = claims.find(one => one.tab !== undefined);
  const all: SkeletonCuts = {
    selected: front.selected === part || front.unselected === part,
    ruled: cuts('ruled'),
    sifted: claims.find(one => one.cuts?.sifted)?.cuts?.sifted ?? null,
    outlined: wants.outlined,
    unlisted: wants.unlistedHidden !== null,
    properties: summary || tabbed !== undefined,
    viewed: cuts('viewed'),
    papered: cuts('papered'),
  };
  const strips = claims.flatMap(one => one.strip ?? []);
  const stripped = (text: string): string => strips.reduce((left, strip) => strip(left), text);
  const height = wants.outlined || wants.unlistedHidden !== null ? heightAdded(wasScan, now, nowScan) : null;
  if (height && !saysOnly(height, wants.standardHeight)) say('it does not say the row height that it has by its font');
  const wasLeft = stripped(was);
  const nowLeft = stripped(height ? cutOut(now, [[height.start, endOf(now, height)]]) : now);
  const before = skeletonOf(wasLeft, all, strips.length === 0 ? wasScan : undefined);
  const after = skeletonOf(nowLeft, all, strips.length === 0 && !height ? nowScan : undefined);
  if (before.text !== after.text) say('something besides its cells and columns changed');

  if (summary || tabbed) {
    const fit = claims.find(one => one.fitToPage !== undefined)?.fitToPage;
    const below = wants.summaryBelow ?? wasScan.outline.summaryBelow;
    let meant = wasLeft;
    if (summary) meant = withOutlinePr(meant, 'summaryBelow', below ? null : '0');
    if (tabbed) meant = withTabColor(meant, prefix => tabColorXml(tabbed.tab ?? null, prefix));
    if (fit !== undefined) meant = withPageSetUpPr(meant, 'fitToPage', fit ? '1' : null);
    const same = propertiesOf(nowLeft, all) === propertiesOf(meant, all);
    if (!same && summary) {
      say(`it does not say its groups' summaries go ${below ? 'below' : 'above'} them, as the totals put in here do`);
    } else if (!same) say("its tab's colour is not the one given it here");
    if (tabbed) {
      const got = colourText(readTabColor(findTag(now, 'tabColor', 0, nowScan.data.start)?.attrs ?? null));
      const wanted = colourText(tabbed.tab ?? null);
      if (got !== wanted) say(`its tab reads as ${got}, and should be ${wanted}`);
    }
  }

  const unlistedHidden = wants.unlistedHidden ?? wasScan.format.zeroHeight;
  if (nowScan.format.zeroHeight !== unlistedHidden) {
    say(
      `the rows that it does not list are ${unlistedHidden ? 'shown, and should be hidden' : 'hidden, and should show'}`,
    );
  }
  if (wants.outlined) {
    const depth = depthOf(wasScan, wants);
    const format = findTag(now, 'sheetFormatPr', 0, nowScan.data.start);
    for (const [axis, attribute] of [
      ['row', 'outlineLevelRow'],
      ['column', 'outlineLevelCol'],
    ] as const) {
      const says = numberAttr(format, attribute) ?? 0;
      if (says !== depth[axis]) say(`it says its ${axis} groups go ${says} deep, and they go ${depth[axis]}`);
    }
  }

  for (const claim of claims) addAll(problems, claim.problems?.(was, now) ?? []);
  if (!renamedFormulas(before.formulas, after.formulas, map))
    say('a rule or dropdown changed in more than the names of renamed sheets');
  problems.push(...tabProblems(name, part, now, front));

  const columns = columnsProblem(was, now, wants, looks);
  if (columns !== null) say(columns);
  addAll(problems, mergeProblems(name, was, now, wasScan, nowScan, wants));
  addAll(problems, cellProblems({ name, was, now, wasScan, nowScan, wants, map, rich, looks }));
  return problems;
}

const colourText = (colour: TabColour | null): string =>
  JSON.stringify(colour !== null && 'tint' in colour ? { ...colour, tint: storedTint(colour.tint) } : colour);

/** How deep the groups go once the changes of rows and columns stand. */
function depthOf(scan: ScannedSheet, wants: SheetWants): { readonly row: number; readonly column: number } {
  const rows = scan.rows.flatMap(({ r, outlineLevel }) => (wants.rows.has(r) ? [] : [outlineLevel]));
  const cols = scan.cols.flatMap(({ min, max, outlineLevel }) => {
    for (let col = min; col <= max; col++) if (!wants.colOutline.has(col)) return [outlineLevel];
    return [];
  });
  const deepest = (file: readonly number[], now: Iterable<{ readonly level: number }>): number =>
    [...file, ...Array.from(now, one => one.level)].reduce((most, level) => Math.max(most, level), 0);
  return { row: deepest(rows, wants.rows.values()), column: deepest(cols, wants.colOutline.values()) };
}

function tabProblems(name: string, part: string, text: string, front: BookCheck['front']): string[] {
  // A sheet without a view has nowhere to say it, and is shown all the same.
  if (front.selected === part && findTag(text, 'sheetView') !== null && !tabSelected(text)) {
    return [`${name} is in front in the deleted sheet's place, and is not selected`];
  }
  return front.unselected === part && tabSelected(text) ? [`${name} was hidden and is still the selected tab`] : [];
}

function mergeProblems(
  name: string,
  was: string,
  now: string,
  wasScan: ScannedSheet,
  nowScan: ScannedSheet,
  { merges, joined, separated }: SheetWants,
): string[] {
  const problems: string[] = [];
  const got = nowScan.merges.map(refOfArea).join(', ') || 'none';
  const wanted = merges.map(refOfArea).join(', ') || 'none';
  if (got !== wanted) problems.push(`${name}: its joined areas are ${got}, and should be ${wanted}`);
  const element = (text: string, scan: ScannedSheet): string => {
    const tag = findTag(text, 'mergeCells', scan.data.end);
    return tag === null ? '' : foundAt(text, tag).text;
  };
  if (joined.length + separated.length === 0 && element(was, wasScan) !== element(now, nowScan)) {
    problems.push(`${name}: its joined areas changed, and nothing joined or separated them`);
  }
  const count = (text: string, scan: ScannedSheet): number | null =>
    numberAttr(findTag(text, 'mergeCells', scan.data.end), 'count');
  const says = count(now, nowScan);
  if (says !== null && says !== nowScan.merges.length && says !== count(was, wasScan)) {
    problems.push(`${name}: it says it has ${says} joined areas, and has ${nowScan.merges.length}`);
  }
  return problems;
}
