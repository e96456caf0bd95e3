/**
 * The records behind dynamic arrays and rich values, read back: the metadata part made for a workbook's first dynamic
 * array, and the #SPILL! and #CALC! errors that cells keep as rich values, numbered, stored, named and declared exactly
 * as Excel writes them.
 */
import { arraysUsed } from '../rail/recalc.ts';
import { original } from '../rail/state.ts';
import { METADATA, PART, REL, TYPE } from '../read/arrays.ts';
import { declaring } from '../read/parts.ts';
import { canonical, KINDS, keyOf, metadataText, PARTS, RELS, richTexts, TYPES } from '../read/rich.ts';
import { cellsOf, scanSheet } from '../read/sheet.ts';
import type { RichError } from '../read/types.ts';
import { mentions } from './claims.ts';
import { cellRef } from './text.ts';
import type { BookCheck, ReadBack, Side } from './types.ts';

/** The parts that either side keeps rich values in, or would. */
export function richParts({ before, after }: Pick<BookCheck['rich'], 'before' | 'after'>): ReadonlySet<string> {
  // The names in PARTS are in the set whatever either side holds. A side that keeps the same kind
  // of part under another name adds that name as well, so both are covered.
  const parts = new Set<string>(Object.values(PARTS));
  if (before.meta !== null || after.meta !== null) parts.add(PART);
  for (const side of [before, after]) {
    for (const named of [side.meta, ...Object.values(side.parts)]) if (named !== null) parts.add(named.part);
  }
  return parts;
}

/** The workbook's first dynamic array needs the part that says what one is. */
const arrayMade = ({ rail, opened, changed }: BookCheck): boolean =>
  Boolean(changed.get(PART)) && !opened.has(PART) && arraysUsed(rail);

/** Told once for a part that the workbook names and the package declares. */
function* namedOnce(side: Side, part: string, relation: string, type: string, wanted: boolean): Generator<string> {
  // Counts, not a yes or no: a part named twice is as wrong as one that is not named. With
  // `wanted` false, both counts have to be 0.
  const { named, declared } = mentions(side, part, relation, type);
  const times = wanted ? 'once' : 'not';
  if (named !== (wanted ? 1 : 0)) yield `the workbook names ${part} ${named} times, and should ${times}`;
  if (declared !== (wanted ? 1 : 0)) yield `the package declares ${part} ${declared} times, and should ${times}`;
}

/**
 * Speaks only where the opened package had no part at PART, the save writes one, and the workbook
 * has arrays that use it. In any other case it claims nothing and finds nothing.
 */
export const arraysReadBack: ReadBack = {
  kinds: [],
  claims: check =>
    arrayMade(check) ? { words: 'naming the metadata part', makes: [PART], relations: [REL], declares: [PART] } : null,
  parts: check => {
    // Rich values keep their own entries in the same metadata. Once they are touched, richReadBack
    // compares the whole part, and holding it to METADATA here would refuse a part that lists them
    // too.
    if (!arrayMade(check) || check.rich.touched) return [];
    const problems = [...namedOnce(check.after, PART, REL, TYPE, true)];
    if (check.after.text(PART) !== METADATA) {
      problems.unshift('the metadata part of the formulas Excel keeps as arrays is not the one Excel writes');
    }
    return problems;
  },
};

export const richReadBack: ReadBack = {
  kinds: [],
  // The same set may go, change or be made: an edit can bring the first of these errors, alter the
  // list, or take the last one away. Which of these is right is for richProblems to say.
  claims: ({ rich }) => {
    if (!rich.touched) return null;
    const parts = richParts(rich);
    return {
      words: "naming the rich values' parts",
      goes: parts,
      changes: parts,
      makes: parts,
      relations: [REL, ...Object.values(RELS)],
      declares: parts,
    };
  },
  parts: check => (check.rich.touched ? richProblems(check) : []),
};

/**
 * Works from the cells to the parts. It gathers the value behind each vm in the order met, has
 * `canonical` number that list afresh, and builds from it the texts that the metadata and the
 * parts have to equal. It goes through the sheets that did not change too, as one numbering serves
 * the whole workbook.
 */
function richProblems({ rail, now, after, rich }: BookCheck): string[] {
  const values: RichError[] = [];
  const cells: { readonly where: string; readonly vm: string; readonly key: string }[] = [];
  const unread: string[] = [];
  for (const { name, part, type } of now) {
    const text = part !== null && type === 'worksheet' && after.has(part) ? after.text(part) : '';
    // Looking for the bare text only spares a scan. A hit inside a string costs time and no more,
    // as the attribute itself is asked for cell by cell below.
    if (!text.includes(' vm=')) continue;
    for (const row of scanSheet(text).rows) {
      if (!text.slice(row.start, row.end).includes(' vm=')) continue;
      for (const cell of cellsOf(text, row)) {
        const vm = cell.attrs.get('vm');
        if (vm === undefined) continue;
        const where = `${name}!${cellRef(cell.row, cell.col)}`;
        const value = rich.after.byVm.get(Number(vm));
        if (!value) unread.push(`${where}'s vm (${vm}) names no rich value this app reads`);
        else {
          values.push(value);
          cells.push({ where, vm, key: keyOf(value) });
        }
      }
    }
  }
  // A value that cannot be looked up would be missing from the list and could shift the numbers of
  // those after it, so nothing further is compared.
  if (unread.length > 0) return unread;

  // Numbers follow the first meeting: cells that keep A, B, A have to say 1, 2, 1. Saying 2, 1, 2
  // is wrong even where the parts list B first and so agree with it.
  const { list, index } = canonical(values);
  const problems = cells
    .filter(({ vm, key }) => vm !== String(index.get(key)))
    .map(({ where, vm, key }) => `${where}'s vm is ${vm}, and its value is first met as ${index.get(key)}`);
  // vm counts from 1, hence `at + 1`. Asking for each number up to the count also brings out a
  // value that is stored and that no cell keeps any more.
  const numbered = Array.from({ length: rich.after.count }, (_, at) => keyOf(rich.after.byVm.get(at + 1)) || 'unknown');
  const kept = list.map(keyOf);
  const words = (keys: readonly string[]): string => keys.join(', ') || 'none';
  if (words(numbered) !== words(kept)) {
    problems.push(`the rich values are ${words(numbered)}, and the cells keep ${words(kept)}`);
  }

  // The expected text is declared in the encoding of the part as it was opened, so that the
  // declaration is no difference.
  const asWritten = (part: string, text: string): string => declaring(text, original(rail, part).encoding);
  // Null where neither arrays nor rich values need the part: then the part, its name in the
  // workbook and its declaration all have to be gone. A file that had the dynamic kind before
  // still counts as needing it.
  const metadata = metadataText({ dynamic: rich.before.dynamic || arraysUsed(rail), count: list.length });
  const metaPart = rich.after.meta?.part ?? rich.before.meta?.part ?? PART;
  if (metadata === null) {
    if (after.has(metaPart)) problems.push('the metadata part is still there, and nothing needs it');
  } else if (after.text(metaPart) !== asWritten(metaPart, metadata)) {
    problems.push('the metadata part is not the one Excel writes for these rich values');
  }
  const meta = mentions(after, metaPart, REL, TYPE);
  if (meta.named !== (metadata === null ? 0 : 1)) {
    problems.push(
      `the workbook names the metadata part ${meta.named} times, and should ${metadata === null ? 'not' : 'once'}`,
    );
  }
  if (meta.declared !== (metadata === null ? 0 : 1)) {
    problems.push(
      `the package declares ${metaPart} ${meta.declared} times, and should ${metadata === null ? 'not' : 'once'}`,
    );
  }

  const texts = richTexts(list);
  for (const kind of KINDS) {
    // The name found in the saved file comes first, then the one from before, so a part that
    // should have gone is looked for where it stood.
    const part = rich.after.parts[kind]?.part ?? rich.before.parts[kind]?.part ?? PARTS[kind];
    // The kinds stand or fall together: one value left needs each of them written, named once and
    // declared once, and an empty list wants none.
    if (list.length === 0) {
      if (after.has(part)) problems.push(`${part} is still there, and no rich value is left`);
    } else if (after.text(part) !== asWritten(part, texts[kind])) {
      problems.push(`${part} is not the one Excel writes for these rich values`);
    }
    problems.push(...namedOnce(after, part, RELS[kind], TYPES[kind], list.length > 0));
  }
  return problems;
}
