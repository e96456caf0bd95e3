/**
 * What the file itself says to each question of the rail. A feature that lets a person change the thing answers in its
 * place (`RailFeature.answers`).
 */
import { objectsOf } from '../formula/reads.ts';
import { namesOf } from '../formula/tables.ts';
import { builtinCode } from '../numbers/numfmt.ts';
import { parseRange } from '../read/sheet.ts';
import { formatCodeOf } from '../read/styles.ts';
import type { CellFormat, SheetLink } from '../read/types.ts';
import { readRels } from '../read/workbook.ts';
import { cellOf, placeKey, scanOf } from './frame.ts';
import { partOfSheet } from './identity.ts';
import { kept, standing } from './state.ts';
import type { Questions, RailState, Styled, StyledCell } from './types.ts';

/** The cell format with an index; the first where the index names none. */
export const formatAt = (rail: RailState, s: number): CellFormat => {
  const { xfs } = rail.reader.styles;
  return xfs[s] ?? (xfs[0] as CellFormat);
};

/** How the cells look that something was typed into, when nothing else changes a look. */
const typedLooks = kept<Styled>(['values', 'looks', 'frame'], rail => {
  const cells = new Map<string, StyledCell>();
  for (const value of standing(rail, 'value')) {
    const { sheet, part, row, col, ref, need } = value;
    const { exists, cell, styleFrom } = cellOf(rail, part, row, col);
    const format = formatAt(rail, styleFrom);
    const changes =
      (need.numFmtId !== null && need.numFmtId !== format.numFmtId) ||
      (need.quotePrefix !== null && !format.quotePrefix);
    const place = { sheet, part, row, col, ref, exists, originalS: cell?.s ?? null, base: styleFrom };
    cells.set(placeKey(part, row, col), { ...place, need: { ...need, base: styleFrom }, value, changes });
  }
  return { cells, cols: new Map(), rows: new Map() };
});

const objectsOfFile = kept([], rail => objectsOf(rail.book));
const NOTHING = new Map<never, never>();

export const FILE_ANSWERS: Questions = {
  styled: typedLooks,
  showsFormat: () => false,
  numberFormatNow: (rail, sheet, row, col) => {
    const part = partOfSheet(rail, sheet);
    if (part === null) return { id: 0, code: 'General' };
    const need = rail.ask.styled(rail).cells.get(placeKey(part, row, col))?.need;
    const s = need?.base ?? cellOf(rail, part, row, col).styleFrom;
    const id = need?.numFmtId ?? null;
    if (id === null) return { id: formatAt(rail, s).numFmtId, code: formatCodeOf(rail.reader.styles, s, rail.locale) };
    const code = rail.reader.styles.numFmts.get(id) ?? rail.ask.codeMadeFor(rail, id);
    return { id, code: code ?? builtinCode(id, rail.reader.locale) };
  },
  numberFormatSetSince: () => false,
  codeMadeFor: (rail, id) => rail.codesMade.get(id) ?? null,
  clearedNow: () => NOTHING,
  mergesNow: (rail, part) => scanOf(rail, part).merges,
  lockedCell: (rail, part, row, col) => formatAt(rail, cellOf(rail, part, row, col).styleFrom).locked,

  ruleAtNow: () => null,
  listProblem: () => null,
  ruleProblem: () => null,

  rowsOverlay: () => null,
  siftedBlocks: () => [],
  rowsNow: () => NOTHING,
  autoRows: () => NOTHING,
  colsNow: () => ({ touched: NOTHING, outline: NOTHING }),
  defaultWidthOf: (rail, part) => scanOf(rail, part).format.defaultColWidth,
  tablesOn: (rail, part) => {
    const sheet = rail.book.sheets.find(one => one.part === part);
    return objectsOfFile(rail)
      .tables.filter(table => table.sheet === sheet?.index)
      .map(table => ({
        part: table.part,
        name: table.displayName || table.name,
        area: table.area,
        header: table.headerRows > 0,
      }));
  },

  shiftedFrame: () => ({ texts: NOTHING, steps: [], found: [] }),

  namesNow: rail =>
    [...namesOf(rail.book).values()].flat().map(({ name, scope, text }) => ({
      name,
      scope,
      text,
      comment: null,
      hidden: false,
      key: `nm:f:${name.toLowerCase()}|${scope}`,
      made: false,
    })),
  namesChanged: (_rail, text) => ({ text, readers: [] }),
  summaryOn: () => null,
  whatIfMadeAt: () => null,
  lockOfPart: () => null,
  lockStops: () => null,
  bookLockNow: () => ({ on: false, hash: null, legacy: false, windows: false, other: false }),
  linksNow: (rail, part) => {
    const rels = readRels(rail.book.pkg, part);
    const linkOf = ({ ref, rid, location, display, tooltip }: SheetLink) => ({
      ref,
      area: parseRange(ref),
      target: (rid === null ? null : rels.get(rid)?.target) ?? null,
      location,
      display,
      tooltip,
    });
    return scanOf(rail, part).hyperlinks.map(linkOf);
  },
  fileTicks: () => new Set(),
  withTick: inner => inner,
};
