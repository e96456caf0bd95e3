/**
 * A sheet being laid out from the top: the pieces that every shape is made of. Formulas and rules are kept as they were
 * written until all cells have their places.
 */
import { areaText } from '../../src/xlsx/read/areas.ts';
import { cellRef } from '../../src/xlsx/read/view.ts';
import { type LaidList, resolved, type Standing } from './references.ts';
import type {
  ColourRule,
  Column,
  EntryRule,
  Format,
  Laid,
  LaidCell,
  List,
  Mark,
  Named,
  Outcome,
  Part,
  Party,
  Place,
  Role,
  Value,
} from './types.ts';

/** How wide a line to sign on is, in characters. */
const SIGNATURE = 32;

/** The first column is a margin. */
export const LEFT = 2;

const WIDTHS: Readonly<Record<Format, number>> = {
  text: 20,
  digits: 16,
  words: 32,
  money: 12,
  whole: 9,
  number: 10,
  decimal: 9,
  percent: 9,
  rate: 9,
  date: 12,
  time: 9,
  hours: 9,
};

const RIGHT = new Set<Format>(['money', 'whole', 'number', 'decimal', 'percent', 'rate', 'hours']);
const alignOf = ({ align, format = 'text' }: Pick<Column, 'align' | 'format'>): 'left' | 'center' | 'right' =>
  align ?? (RIGHT.has(format) ? 'right' : format === 'date' || format === 'time' ? 'center' : 'left');

/** A cell of the sheet itself that holds a formula. */
const WORKED_OUT = { value: null, typed: false, given: true } as const;

const wordsOf = ({ choose, states }: Pick<Column, 'choose' | 'states'>): readonly string[] =>
  typeof choose === 'object' ? choose : Object.keys(states ?? {});

function widthOf(column: Column): number {
  const { head, format = 'text', width } = column;
  const words = wordsOf(column);
  // An open list's button takes room beside the word.
  const longest = Math.max(...words.map(word => word.length + 4), 0);
  const usual = words.length > 0 ? longest : WIDTHS[format];
  return width ?? Math.max(usual, Math.ceil(head.length * 1.1) + 2);
}

/** Shown in place of a result while a line that was put in lacks its formulas. */
export const INCOMPLETE = 'incomplete';

/** Said of the thin line, where nobody could read what was typed. */
const LIST_ENDS = 'The list ends here. Right-click the number of this row and insert a row above it to go on.';

/** In points: the sides of an A4 page within its margins, and what a character of a column's width takes on paper. */
const [SHORT, LONG, POINTS] = [523, 755, 5.9];

type Waiting = { readonly at: Standing; readonly formula: string; readonly take: (resolved: string) => void };

export class Plan {
  readonly cells: LaidCell[] = [];
  readonly heights = new Map<number, number>();
  readonly widths: number[] = [2];
  readonly joined: string[] = [];
  readonly lists: LaidList[] = [];
  readonly named = new Map<string, Place>();
  /** The next free row. */
  row = 1;
  readonly #entryRules: EntryRule[] = [];
  readonly #colourRules: ColourRule[] = [];
  readonly #waiting: Waiting[] = [];

  /** Where a list beside the first one begins. */
  readonly right: number;

  /** Of lists one under the other, a column is as wide as the widest of them needs. */
  constructor(under: readonly (readonly Column[])[], beside: readonly Column[] = []) {
    for (const columns of under) {
      columns.forEach((column, at) => {
        this.widths[at + 1] = Math.max(this.widths[at + 1] ?? 0, widthOf(column));
      });
    }
    this.right = this.widths.length + 2;
    if (beside.length > 0) this.widths.push(3, ...beside.map(widthOf));
  }

  get last(): number {
    return this.widths.length;
  }

  words(row: number, col: number, role: Role, value: Value | null, more: Partial<LaidCell> = {}): void {
    const whole = { format: 'text', formula: null, typed: false, given: true } as const;
    this.cells.push({ ...whole, row, col, role, value, ...more });
  }

  gap(height = 9): void {
    this.heights.set(this.row++, height);
  }

  /** Enter leads from the cells above into this row, where nobody could read what is typed. */
  #passedOver(to: number): void {
    const area = areaText({ top: this.row, left: LEFT, bottom: this.row, right: to });
    this.#entryRules.push({ area, type: 'custom', from: 'FALSE', says: 'This row is only a gap. Go on below it.' });
  }

  banner(title: string, how: string | undefined): void {
    const rows = [
      ['title', 39, title],
      ['how', how === undefined ? 6 : 21, how ?? null],
      ['edge', 4.5, null],
    ] as const;
    for (const [role, height, words] of rows) {
      this.words(this.row, 1, `${role}-margin`, null);
      for (let col = LEFT; col <= this.last; col++) this.words(this.row, col, role, col === LEFT ? words : null);
      this.heights.set(this.row++, height);
    }
    this.gap();
  }

  // ---- Named cells ----------------------------------------------------------------------------------------------------

  /** Names above their cells, side by side over as many columns as each needs, down to the last column given. */
  strip(items: readonly Named[], last = this.last): void {
    let col = LEFT;
    const goOnBelow = (gap?: number): void => {
      this.row += 2;
      this.#passedOver(last);
      this.gap(gap);
      col = LEFT;
    };
    for (const item of items) {
      const { name, shown = name, format = 'text' } = item;
      const needed = Math.max(shown.length + 1, WIDTHS[format] + (item.formula === undefined ? 0 : 2));
      const isNarrow = (to: number): boolean =>
        this.widths.slice(col - 1, to).reduce((sum, width) => sum + width, 0) < needed;
      let end = col;
      while (isNarrow(end) && end < last) end += 1;
      if (isNarrow(end) && col > LEFT) {
        goOnBelow(6);
        end = LEFT;
        while (isNarrow(end) && end < last) end += 1;
      }
      // No sliver is left over beside the last one.
      const left = this.widths.slice(end, last).reduce((sum, width) => sum + width, 0);
      if (item === items.at(-1) && left < 18) end = last;
      for (let over = col; over <= end; over++) this.words(this.row, over, 'label', over === col ? shown : null);
      this.heights.set(this.row, 15);
      this.heights.set(this.row + 1, 21);
      this.value(item, this.row + 1, col, { align: 'left' });
      const role = roleOf(item);
      for (let over = col + 1; over <= end; over++) this.words(this.row + 1, over, role, null);
      if (end > col) {
        for (const row of [this.row, this.row + 1])
          this.joined.push(areaText({ top: row, bottom: row, left: col, right: end }));
      }
      col = end + 1;
      if (col > last && item !== items.at(-1)) goOnBelow(6);
    }
    if (items.length > 0) goOnBelow();
  }

  /** Names before their cells, one under the other at the right. */
  beside(items: readonly Named[], from = this.row): number {
    items.forEach((item, at) => {
      const row = from + at;
      this.words(row, this.last - 1, 'label', item.name, { align: 'right' });
      const role = item.formula === undefined ? 'field' : item.main ? 'main' : 'worked';
      this.value(item, row, this.last, { align: 'right', role });
      // It may stand beside the gap after a party.
      this.heights.set(row, item.main ? 21 : 15);
    });
    return from + items.length;
  }

  value(item: Named, row: number, col: number, more: Partial<LaidCell> = {}): void {
    const { name, format = 'text', formula, value = null, given = false } = item;
    if (this.named.has(name)) throw new Error(`templates: two cells are named ${name}`);
    this.named.set(name, { row, col });
    const typed = formula === undefined;
    const at: Standing = { row, col, list: null, line: false };
    this.#put(
      { row, col, role: roleOf(item), format, align: alignOf(item), value, typed, given, ...more },
      formula,
      at,
    );
    const area = cellRef(row, col);
    if (typed) this.#entryRule(item, format, area, at);
    this.#marks(item, area, area, at);
  }

  parties(parties: readonly Party[]): void {
    for (const { title, lines } of parties) {
      this.words(this.row++, LEFT, 'label', title);
      lines.forEach((line, at) => {
        this.words(this.row++, LEFT, at === 0 ? 'party' : 'address', line, { typed: true, given: false });
      });
      this.#passedOver(LEFT);
      this.gap(6);
    }
  }

  // ---- Lists ----------------------------------------------------------------------------------------------------------

  part(part: Part): void {
    if ('outcome' in part) this.outcome(part);
    else this.list(part);
  }

  /** `dates` names the cell from which the days of a week are counted; a list beside the first one begins at `left`. */
  list(list: List, { dates = null, left = LEFT }: { dates?: string | null; left?: number } = {}): void {
    const { name = 'Lines', columns, room, example, tall, total } = list;
    const aside = left !== LEFT;
    if (example.length > room) throw new Error(`templates: the example of ${name} is longer than the list`);
    // A row between keeps the dates out of what is sorted with the list.
    if (dates !== null) {
      this.#dates(columns, dates);
      this.gap(3);
    }
    const head = this.row++;
    const laid: LaidList = {
      name,
      head,
      first: head + 1,
      last: head + room,
      // A list beside another has no line of its own height.
      close: head + room + (aside ? 0 : 1),
      left,
      columns: new Map(columns.map((column, at) => [column.head, left + at])),
      needs: new Map(columns.flatMap(({ head, needs: [first] = [] }) => (first === undefined ? [] : [[head, first]]))),
      worked: new Map(
        columns.flatMap(column => {
          const lines = inAllLines(column);
          return lines === null ? [] : [[column.head, lines]];
        }),
      ),
    };
    this.lists.push(laid);
    this.heights.set(head, 21);
    const aligned = columns.map((column, at): NonNullable<LaidCell['align']> => {
      const [own, before] = [alignOf(column), columns[at - 1]];
      return own === 'left' && before !== undefined && alignOf(before) === 'right' ? 'inset' : own;
    });
    columns.forEach((column, at) => {
      // The days of a month are numbers, not texts that look like them.
      const words = /^\d+$/.test(column.head) ? Number(column.head) : column.head;
      this.words(head, left + at, 'head', words, { align: aligned[at]! });
    });
    const typed = columns.filter(column => column.formula === undefined);
    for (let line = 0; line < room; line++) {
      const row = laid.first + line;
      if (tall !== undefined) this.heights.set(row, tall);
      const filled = example[line];
      if (filled && filled.length !== typed.length)
        throw new Error(
          `templates: line ${line + 1} of ${name} has ${filled.length} values for ${typed.length} columns`,
        );
      columns.forEach((column, at) => {
        const col = left + at;
        const { format = 'text', given = false } = column;
        const value = filled?.[typed.indexOf(column)] ?? null;
        const worked = column.formula !== undefined;
        const cell = {
          ...{ row, col, format, align: aligned[at]!, value, given },
          ...({ role: worked ? 'worked' : 'cell', typed: !worked } as const),
        };
        this.#put(cell, guarded(column), { row, col, list: laid, line: true });
        this.named.set(`${name}.${column.head}@${line + 1}`, { row, col });
      });
    }
    this.#listRules(laid, columns);
    if (!aside) this.#tellsOfFormulas(laid, columns);
    this.#closed(laid, columns, total);
  }

  #listRules(list: LaidList, columns: readonly Column[]): void {
    const { first, close, left } = list;
    columns.forEach((column, at) => {
      const col = left + at;
      const block = { top: first, bottom: close, left: col, right: col };
      const lines = areaText({ ...block, bottom: list.last });
      const standing: Standing = { row: first, col, list, line: true };
      if (column.formula === undefined || column.rule) {
        this.#entryRule(column, column.format ?? 'text', lines, standing);
      }
      // A line put in has no formula yet: its empty cell turns red until the one above is copied down.
      const missed = column.needs?.map(head => `[${head}]<>""`).join(',');
      const marks: Mark[] =
        missed === undefined ? [] : [{ when: `AND(${missed},ISBLANK([${column.head}]))`, tone: 'bad' }];
      const line = { ...block, left, right: left + columns.length - 1 };
      this.#marks({ ...column, marks: [...(column.marks ?? []), ...marks] }, areaText(block), areaText(line), standing);
    });
  }

  /**
   * A line put in has no formulas. Its person is told so, and how they come there, when the first words are typed: in a column
   * that takes any text.
   */
  #tellsOfFormulas(list: LaidList, columns: readonly Column[]): void {
    const worked = columns.flatMap(({ head, formula }) => (formula === undefined ? [] : head));
    const free = columns.find(
      column =>
        column.formula === undefined &&
        !column.choose &&
        !column.states &&
        !column.rule &&
        RULES[column.format ?? 'text'] === undefined,
    );
    if (free === undefined || worked[0] === undefined) return;
    const col = list.columns.get(free.head)!;
    const area = areaText({ top: list.first, bottom: list.last, left: col, right: col });
    const [last, ...others] = worked.map(head => `“${head}”`).reverse();
    const heads = others.length === 0 ? last : `${others.reverse().join(', ')} and ${last}`;
    const says = `This row has no formulas yet. Choose its ${others.length === 0 ? 'cell' : 'cells'} under ${heads} and press Ctrl+D to copy from above.`;
    const take = (from: string): void => void this.#entryRules.push({ area, type: 'custom', from, says, tells: true });
    const at: Standing = { row: list.first, col, list, line: true };
    this.#waiting.push({ at, formula: `NOT(ISBLANK([${worked[0]}]))`, take });
  }

  #closed(list: LaidList, columns: readonly Column[], total: string | undefined): void {
    const { left } = list;
    if (left === LEFT) {
      this.heights.set(list.close, 4.5);
      const line = { top: list.close, bottom: list.close, left, right: left + columns.length - 1 };
      this.#entryRules.push({ area: areaText(line), type: 'custom', from: 'FALSE', says: LIST_ENDS });
      columns.forEach((_, at) => {
        this.words(list.close, left + at, 'close', null);
      });
    }
    this.row = list.close + 1;
    if (!columns.some(column => column.total !== undefined)) return;
    const row = this.row++;
    if (left === LEFT) this.heights.set(row, 18);
    columns.forEach((column, at) => {
      const col = left + at;
      const { format = 'text' } = column;
      if (column.total === undefined) {
        this.words(row, col, 'total', at === 0 ? (total ?? 'Total') : null);
        return;
      }
      this.named.set(`${list.name}.${column.head}`, { row, col });
      const formula = column.total === 'sum' ? summed(column) : column.total;
      const cell = { row, col, role: 'total', format, align: alignOf(column), ...WORKED_OUT } as const;
      this.#put(cell, formula, { row, col, list, line: false });
    });
  }

  /** The day of each column above its name, counted from the day that the week starts on. */
  #dates(columns: readonly Column[], start: string): void {
    const row = this.row++;
    let day = 0;
    columns.forEach((column, at) => {
      const col = LEFT + at;
      if (!DAYS.includes(column.head)) {
        this.words(row, col, 'over', null);
        return;
      }
      const cell = { row, col, role: 'over', format: 'date', align: alignOf(column), ...WORKED_OUT } as const;
      this.#put(cell, `IF({${start}}="","",{${start}}+${day++})`, { row, col, list: null, line: false });
    });
  }

  outcome({ outcome, under, main, marks }: Outcome): void {
    const list = this.lists.at(-1);
    if (list === undefined) throw new Error(`templates: ${outcome} stands under no list`);
    const row = this.row++;
    const role = main ? 'main' : 'outcome';
    this.heights.set(row, main ? 24 : 18);
    const last = Math.max(...list.columns.values());
    for (let col = LEFT; col <= last; col++) {
      const head = [...list.columns].find(([, place]) => place === col)?.[0] ?? '';
      const formula = under[head];
      if (formula === undefined) {
        this.words(row, col, role, col === LEFT ? outcome : null);
        continue;
      }
      this.named.set(`${outcome}.${head}`, { row, col });
      const { format, align = 'left' } = this.cells.find(cell => cell.row === list.first && cell.col === col)!;
      const cell = { row, col, role, format, align, ...WORKED_OUT } as const;
      const at: Standing = { row, col, list, line: false };
      this.#put(cell, formula, at);
      this.#marks({ marks }, cellRef(row, col), cellRef(row, col), at);
    }
  }

  notes(notes: readonly string[] = []): void {
    if (notes.length === 0) return;
    this.gap();
    // Broken here and not by the cell, whose row would have to be as high as its text on every screen.
    // Its letters are smaller than the digits that columns are counted in.
    const room = this.widths.slice(1).reduce((sum, width) => sum + width, 0) * 1.25;
    for (const note of notes) {
      let line = '';
      for (const word of `${note} `.split(' ')) {
        if (word !== '' && line.length + word.length + 1 <= room) line = line === '' ? word : `${line} ${word}`;
        else {
          if (line !== '') this.words(this.row++, LEFT, 'note', line);
          line = word;
        }
      }
    }
  }

  signed(names: readonly string[] = []): void {
    for (const name of names) {
      this.gap(24);
      let width = 0;
      for (let col = LEFT; col <= this.last && width < SIGNATURE; col++) {
        this.words(this.row, col, 'sign', col === LEFT ? name : null);
        width += this.widths[col - 1]!;
      }
      this.row++;
    }
  }

  // ---- What waits for all places --------------------------------------------------------------------------------------

  #put(cell: Omit<LaidCell, 'formula'>, formula: string | undefined, at: Standing): void {
    const place = this.cells.push({ ...cell, formula: null }) - 1;
    if (formula === undefined) return;
    const take = (resolved: string): void => {
      this.cells[place] = { ...cell, formula: resolved };
    };
    this.#waiting.push({ at, formula, take });
  }

  #marks(
    { marks = [], states = {} }: { marks?: readonly Mark[] | undefined; states?: Column['states'] },
    own: string,
    line: string,
    at: Standing,
  ): void {
    const here = cellRef(at.row, at.col);
    for (const mark of marks) {
      const area = mark.line ? line : own;
      // The first of two rules that hold counts, so each keeps its place while its formula waits.
      const place = this.#colourRules.length;
      this.#colourRules.push({ area, formula: '', tone: mark.tone, alone: mark.line === true });
      // A rule over a whole line holds its columns.
      const take = (formula: string): void => {
        const held = mark.line ? formula.replace(/(?<![\w$:])([A-Z]{1,2})(?=\d+\b(?!\())/g, '$$$1') : formula;
        this.#colourRules[place] = { ...this.#colourRules[place]!, formula: held };
      };
      this.#waiting.push({ at, formula: mark.when, take });
    }
    for (const [word, tone] of Object.entries(states)) {
      if (tone !== 'plain') this.#colourRules.push({ area: own, formula: `${here}="${word}"`, tone, alone: false });
    }
  }

  #entryRule(holds: Pick<Column, 'choose' | 'states' | 'rule'>, format: Format, area: string, at: Standing): void {
    const words = wordsOf(holds);
    if (holds.rule) {
      const { holds: formula, says } = holds.rule;
      const take = (from: string): void => void this.#entryRules.push({ area, type: 'custom', from, says });
      this.#waiting.push({ at, formula, take });
      return;
    }
    if (typeof holds.choose === 'string') {
      const says = `Choose one of the words under “${holds.choose.split('.').at(-1)}”. You can change them there.`;
      const take = (from: string): void => void this.#entryRules.push({ area, type: 'list', from, says });
      this.#waiting.push({ at, formula: `[${holds.choose}=]`, take });
      return;
    }
    if (words.length > 0) {
      const from = `"${words.join(',')}"`;
      if (from.length > 255 || words.some(word => word.includes(','))) throw new Error(`templates: ${from} is no list`);
      const says = `Choose one of these: ${words.join(', ')}.`;
      this.#entryRules.push({ area, type: 'list', from, says });
      return;
    }
    const rule = RULES[format];
    if (rule !== undefined) this.#entryRules.push({ area, ...rule });
  }

  /** Whether the sheet is printed larger on a page that lies; one of several pages has only its width to fit in. */
  #lies(onePage: boolean): boolean {
    const wide = this.widths.reduce((sum, width) => sum + width, 0);
    if (!onePage || wide <= 100) return wide > 100;
    const last = Math.max(...this.cells.map(({ row }) => row));
    const tall = Array.from({ length: last }, (_, at) => this.heights.get(at + 1) ?? 15).reduce((a, b) => a + b, 0);
    const scale = (across: number, down: number): number => Math.min(across / (wide * POINTS), down / tall);
    return scale(LONG, SHORT) > scale(SHORT, LONG);
  }

  laid(
    name: string,
    {
      landscape,
      onePage,
      pinned,
      prints,
    }: Pick<Laid, 'onePage' | 'pinned'> & { landscape: boolean | undefined; prints?: string | undefined },
  ): Laid {
    const lines = prints === undefined ? undefined : this.named.get(prints);
    for (const { at, formula, take } of this.#waiting) take(resolved(formula, at, this.named, this.lists));
    return {
      name,
      cells: this.cells.sort((a, b) => a.row - b.row || a.col - b.col),
      heights: this.heights,
      widths: this.widths,
      joined: this.joined,
      entryRules: this.#entryRules,
      colourRules: this.#colourRules,
      pinned,
      landscape: landscape ?? this.#lies(onePage),
      onePage,
      repeated: onePage ? null : pinned || (this.lists.at(-1)?.head ?? null),
      printed: lines === undefined ? null : { list: this.lists.at(-1)!, lines },
      lists: this.lists,
      named: this.named,
    };
  }
}

export const DAYS: readonly string[] = ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday'];

/** What a column's formula says of all lines at once; null where nothing does. */
function inAllLines({ formula, lines }: Column): string | null {
  if (lines !== undefined || formula === undefined) return lines ?? null;
  const rest = formula.replace(/\[[^\]]*\]|\{[^}]*\}|ROUND\(/g, '');
  return /^[-+*/(),\d]*$/.test(rest) ? formula.replace(/\[([^\]]*)\]/g, '[$1*]') : null;
}

/**
 * A sum holds what stands in its column, whether typed or worked out, and what its formula would say where nothing does. Where
 * nobody can say that of all lines at once, it waits until every line has its formula.
 */
function summed(column: Column): string {
  const { head, formula, needs = [] } = column;
  if (formula === undefined) return 'SUM([:])';
  const lines = inAllLines(column);
  if (lines === null) return needs.length === 0 ? 'SUM([:])' : `IF([${head}?],"${INCOMPLETE}",SUM([:]))`;
  // One that is made from another such column takes what stands there.
  const from = Array.from(lines.matchAll(/\[([^\]]*)\+\]/g), ([, other]) => `+SUMPRODUCT(([:]="")*1,[${other}:])`);
  return `SUM([:])${from.join('')}+SUMPRODUCT([${head}+])`;
}

const roleOf = ({ formula, main }: Named): Role => (formula === undefined ? 'field' : main ? 'main' : 'figure');

/** A line that is not filled in shows nothing. */
function guarded({ formula, needs = [], needsOne = [] }: Column): string | undefined {
  const empty = [...needs, ...needsOne].map(head => `[${head}]=""`);
  if (formula === undefined || empty.length === 0) return formula;
  const all = `${needsOne.length > 0 ? 'AND' : 'OR'}(${empty.join(',')})`;
  return `IF(${empty.length === 1 ? empty[0] : all},"",${formula})`;
}

const amount = {
  type: 'decimal',
  from: '-999999999999',
  to: '999999999999',
  says: 'Type a number here, without words. Decimals take a point: 12.5.',
} as const;
const rate = { type: 'decimal', from: '0', to: '10', says: 'Type a rate here, such as 20%.' } as const;

const RULES: { readonly [Each in Format]?: Omit<EntryRule, 'area'> } = {
  money: amount,
  number: amount,
  decimal: amount,
  whole: { type: 'whole', from: '0', to: '999999999', says: 'Type a whole number here, 0 or more.' },
  percent: rate,
  rate,
  date: {
    type: 'date',
    from: '1',
    to: '2958465',
    says: 'Type a date here, such as 5 March, or the way your computer writes dates.',
  },
  time: { type: 'time', from: '0', to: '0.999988425925926', says: 'Type a time of day here, such as 8:30.' },
  hours: { type: 'decimal', from: '0', to: '9999', says: 'Type hours and minutes here, such as 7:30.' },
};
