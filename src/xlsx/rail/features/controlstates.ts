/**
 * What the controls of forms show that are linked to cells: Excel keeps it beside each of them, for itself and for older
 * programs. It is written where the cell holds something else than in the file.
 */
import { parseRef } from '../../read/sheet.ts';
import { attr, elements, findTag, findTags, region } from '../../read/tags.ts';
import type { Region, SheetKey } from '../../read/types.ts';
import { readRels } from '../../read/workbook.ts';
import { prefixOf, tagWithAttr, withColon } from '../../write/splice.ts';
import { originalValue } from '../cells/typing.ts';
import { contentAt } from '../contents.ts';
import { cellOf } from '../frame.ts';
import { partOfSheet } from '../identity.ts';
import { hasNow, putText, textNow } from '../replay/replayparts.ts';
import { keptOfOpened, nothingStands, original } from '../state.ts';
import type { CellValue } from '../types/entries.ts';
import type { RailFeature, RailState } from '../types/state.ts';

/** The attribute that has the state, and the element of older programs. */
export const STATES: ReadonlyMap<string | null, readonly [attribute: string, element: string]> = new Map([
  ['CheckBox', ['checked', 'Checked']],
  ['List', ['sel', 'Sel']],
  ['Drop', ['sel', 'Sel']],
  ['Spin', ['val', 'Val']],
]);

type Linked = {
  readonly part: string;
  /** The part that older programs read, and the control's shape in it. */
  readonly older: string | null;
  readonly shape: string;
  readonly form: string;
  readonly sheet: SheetKey;
  readonly row: number;
  readonly col: number;
};

/** "$D$10", or "'Cost Summary'!$H$1". */
const CELL = /^(?:(?:'((?:[^']|'')+)'|([^'!]+))!)?(\$?[A-Z]+\$?\d+)$/;

const linkedControls = keptOfOpened<readonly Linked[]>(rail => {
  // Hardly a workbook has one, and every sheet would be read for it.
  if (!rail.book.pkg.names().some(name => name.includes('/ctrlProps/'))) return [];
  return rail.book.sheets.flatMap(({ index, part }) => {
    const around = part === null ? '' : (rail.reader.sheet(index)?.around ?? '');
    const controls = findTags(around, 'control');
    if (part === null || controls.length === 0) return [];
    const rels = [...readRels(rail.book.pkg, part)];
    const older = rels.find(([, { type }]) => type.endsWith('/vmlDrawing'))?.[1].target ?? null;
    return controls.flatMap((tag): readonly Linked[] => {
      const rid = [...tag.attrs].find(([name]) => name.endsWith(':id'))?.[1];
      const own = rels.find(([id]) => id === rid)?.[1].target;
      const said = own && rail.book.pkg.has(own) ? findTag(original(rail, own).text, 'formControlPr') : null;
      const form = attr(said, 'objectType');
      const [, quoted, plain, ref] = CELL.exec(attr(said, 'fmlaLink') ?? '') ?? [];
      const on = (quoted?.replaceAll("''", "'") ?? plain)?.toLowerCase();
      const sheet = on === undefined ? index : rail.book.sheets.find(({ name }) => name.toLowerCase() === on)?.index;
      const cell = parseRef(ref?.replaceAll('$', '') ?? '');
      if (!own || form === null || !STATES.has(form) || sheet === undefined || cell === null) return [];
      return [{ part: own, older, shape: `_x0000_s${attr(tag, 'shapeId')}`, form, sheet, ...cell }];
    });
  });
});

type ControlState = Linked & { /** Null for a box without its tick. */ readonly state: string | null };

/** The controls whose cells hold something else now, with what each shows. */
export function controlStates(rail: RailState): readonly ControlState[] {
  if (nothingStands(rail)) return [];
  return linkedControls(rail).flatMap(control => {
    const { form, sheet, row, col } = control;
    const part = partOfSheet(rail, sheet);
    const cell = part && cellOf(rail, part, row, col).cell;
    const was = part && cell ? originalValue(rail, part, cell).v : null;
    const { shown } = contentAt(rail, sheet, row, col);
    const state = (shown.v ?? null) === was ? undefined : stateOf(form, shown);
    return state === undefined ? [] : [{ ...control, state }];
  });
}

/** Missing for what no control shows. */
function stateOf(form: string, { kind, v }: CellValue): string | null | undefined {
  if (form === 'CheckBox') return kind === 'b' ? (v ? 'Checked' : null) : undefined;
  return kind === 'n' && Number.isInteger(v) && Number(v) >= 0 ? String(v) : undefined;
}

export const controlStatesFeature: RailFeature = {
  steps: {
    controls: (rail, replay) => {
      for (const { part, older, shape, form, state } of controlStates(rail)) {
        const [attribute, element] = STATES.get(form)!;
        if (!hasNow(rail, replay, part)) continue;
        const text = textNow(rail, replay, part);
        const tag = findTag(text, 'formControlPr');
        if (tag === null) continue;
        const own = tagWithAttr(text.slice(tag.start, tag.end), attribute, state, ['objectType']);
        putText(rail, replay, part, text.slice(0, tag.start) + own + text.slice(tag.end));
        if (older === null || !hasNow(rail, replay, older)) continue;
        const drawing = textNow(rail, replay, older);
        const found = elements(drawing, 'shape').find(one => attr(one.tag, 'id') === shape);
        const data = found && region(drawing, 'ClientData', found.start, found.end);
        if (data) putText(rail, replay, older, saying(drawing, data, element, state === 'Checked' ? '1' : state));
      }
    },
  },
};

/** An element of a control's record with another value, or taken away. */
function saying(text: string, { tag, start, end }: Region, local: string, value: string | null): string {
  const name = `${withColon(prefixOf(tag.name))}${local}`;
  const markup = value === null ? '' : `<${name}>${value}</${name}>`;
  const own = region(text, local, start, end);
  const place = findTag(text, 'FmlaLink', start, end)?.start ?? end;
  const [from, to] = own ? [own.tag.start, own.tag.empty ? own.end : text.indexOf('>', own.end) + 1] : [place, place];
  return text.slice(0, from) + markup + text.slice(to);
}
