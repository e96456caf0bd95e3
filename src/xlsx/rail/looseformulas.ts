/**
 * The formulas that stand in no cell, as the workbook now has them: those of names, charts, tables, PivotTables and controls,
 * and of rules and sparklines on the sheets. `features/followers` has some of them follow what they read.
 */
import { addAll } from '../read/lists.ts';
import { partText } from '../read/parts.ts';
import { attr, decodeText, findTags, findTagsAmong, prefixedAttr } from '../read/tags.ts';
import type { PackageView } from '../read/types.ts';
import { contentTypesOf } from '../read/workbook.ts';
import { formulasOfRule } from '../tools/entryrules.ts';
import { formulasOfItem } from '../tools/ruleitems.ts';
import { innerOf } from '../write/elements.ts';
import { formulaElements } from '../write/formulaelements.ts';
import { DRAWING_TYPES } from '../write/shapelinks.ts';
import { writtenName } from '../write/sheetnames.ts';
import { TABLE_FORMULAS, TABLE_TYPE } from '../write/shiftparts.ts';
import { areaRef } from './areas.ts';
import { drawnNow } from './features/drawn.ts';
import { coloursNow, rulesNow } from './features/entryrules.ts';
import { heldBySparklines } from './features/sparklines.ts';
import { tableText } from './features/tables.ts';
import { frame } from './frame.ts';
import { sheetsNow, targetOf } from './identity.ts';
import { cellsDrawn, SPARKLINE_FORMULAS } from './lines/placedbeside.ts';
import { standing } from './state.ts';
import type { SheetKey } from './types/entries.ts';
import type { RailState } from './types/state.ts';

/** What holds a formula, in words. */
export const HOLDERS = {
  chart: 'a chart',
  table: 'a table',
  pivot: 'a PivotTable',
  control: 'a control or a shape',
  shape: 'a shape',
} as const;

type LooseFormula = {
  readonly where: 'name' | keyof typeof HOLDERS;
  /** Of a name's: the name. */
  readonly name?: string;
  readonly text: string;
  /** It follows its cells, also onto another sheet. */
  readonly follows?: true;
};

const CONTROLS = /^xl\/(?:ctrlProps\/.*\.xml|drawings\/.*\.vml)$/;
const CONTROL_LINKS = ['fmlaLink', 'fmlaRange', 'fmlaGroup', 'fmlaTxbx'];
const OLDER_LINKS: ReadonlySet<string> = new Set(['FmlaLink', 'FmlaRange', 'FmlaGroup', 'FmlaTxbx', 'FmlaPict']);

export function looseFormulas(rail: RailState): readonly LooseFormula[] {
  const { pkg } = frame(rail).view;
  const held: LooseFormula[] = rail.ask.namesNow(rail).map(({ name, text }) => ({
    where: 'name',
    name: name.replace(/^_xlnm\./, ''),
    text,
  }));
  const typeOf = contentTypesOf(pkg);
  const summaries = standing(rail, 'summary');
  const again = new Set(summaries.map(({ origin }) => (origin.kind === 'file' ? origin.cache : null)));
  for (const part of pkg.names()) {
    if (again.has(part)) continue;
    const type = typeOf(part);
    if (type === TABLE_TYPE) {
      for (const { text } of formulaElements(tableText(rail, part), TABLE_FORMULAS))
        held.push({ where: 'table', text });
    } else if (/^xl\/pivotCache\/pivotCacheDefinition/.test(part)) addAll(held, pivotSource(pkg, part));
    else if (CONTROLS.test(part)) addAll(held, controlLinks(pkg, part));
  }
  for (const { sheet, target, text } of drawnNow(rail)) {
    const where = DRAWING_TYPES.has(typeOf(target)) ? 'shape' : 'chart';
    // A shape may leave out the name of its own sheet.
    const on = text.includes('!') || where === 'chart' ? '' : `${writtenName(targetOf(rail, sheet).name)}!`;
    held.push({ where, text: on + text, follows: true });
  }
  for (const { sheet, now } of standing(rail, 'thing')) {
    for (const cells of cellsDrawn(now)) {
      const on = writtenName(targetOf(rail, cells.on ?? sheet).name);
      held.push({ where: 'chart', text: `${on}!${areaRef(cells)}`, follows: true });
    }
  }
  for (const { list } of summaries) {
    if (list.table === null)
      held.push({ where: 'pivot', text: `${writtenName(targetOf(rail, list.sheet).name)}!${list.ref}`, follows: true });
  }
  return held;
}

function pivotSource(pkg: PackageView, part: string): LooseFormula[] {
  return findTags(partText(pkg, part), 'worksheetSource').flatMap(tag => {
    const [ref, sheet] = [attr(tag, 'ref'), attr(tag, 'sheet')];
    return ref && sheet && prefixedAttr(tag, 'id') === null
      ? [{ where: 'pivot', text: `${writtenName(sheet)}!${ref}` }]
      : [];
  });
}

function controlLinks(pkg: PackageView, part: string): LooseFormula[] {
  const text = partText(pkg, part);
  const linked = (value: string | null): LooseFormula[] => (value ? [{ where: 'control', text: value }] : []);
  if (part.endsWith('.vml')) {
    return findTagsAmong(text, OLDER_LINKS).flatMap(tag => linked(tag.empty ? null : decodeText(innerOf(text, tag))));
  }
  return findTags(text, 'formControlPr').flatMap(tag => CONTROL_LINKS.flatMap(name => linked(attr(tag, name))));
}

/** What a sheet's rules read: those on what may be typed, and those for colours. */
export type RulesRead = { readonly entries: readonly string[]; readonly colours: readonly string[] };

type RuleFormula = {
  readonly sheet: SheetKey;
  readonly name: string;
  readonly of: keyof RulesRead | 'sparklines';
  readonly text: string;
};

const rulesRead = (rail: RailState, part: string): RulesRead => ({
  entries: rulesNow(rail, part).flatMap(formulasOfRule),
  colours: coloursNow(rail, part).flatMap(formulasOfItem),
});

/**
 * The formulas of colour rules, entry rules and sparklines, each with its sheet and that one's name. `own` says what the
 * rules of a sheet read where that is not for all of their cells; null where it is.
 */
export function ruleFormulas(
  rail: RailState,
  own: (sheet: SheetKey, part: string) => RulesRead | null = () => null,
): readonly RuleFormula[] {
  return sheetsNow(rail).flatMap(({ key, name, part, type }) => {
    if (part === null || type !== 'worksheet') return [];
    const read = {
      ...(own(key, part) ?? rulesRead(rail, part)),
      sparklines: heldBySparklines(rail, part, SPARKLINE_FORMULAS),
    };
    return (['entries', 'colours', 'sparklines'] as const).flatMap(of =>
      read[of].flatMap(text => (text === '' ? [] : { sheet: key, name, of, text })),
    );
  });
}
