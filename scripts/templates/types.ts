/**
 * What a template is made of.
 *
 * A **kind** is data: the words, columns, formulas and example of one job. Its **shape** lays it out on a sheet (`shapes`),
 * a **design** dresses it (`designs`). Formulas name cells by their words (`references`), so that nobody counts rows.
 */

import type { LaidList } from './references.ts';

/** A number, or a text. A date is written "2026-03-31", a time "08:30": each as its cell's format says. */
export type Value = string | number;

/** What a cell holds, and with it how it is shown, aligned and what may be typed into it. */
export type Format =
  | 'text'
  /** Digits that are no number, with their zeros: a phone number, a serial number. */
  | 'digits'
  /** A text of several lines. */
  | 'words'
  | 'money'
  /** A whole number, 0 or more. */
  | 'whole'
  /** Any number, with the decimals it has. */
  | 'number'
  /** Always with two decimals, not money: hours, averages. */
  | 'decimal'
  /** 0.2 shown as 20%. */
  | 'percent'
  /** 0.045 shown as 4.50%. */
  | 'rate'
  | 'date'
  /** A time of day. */
  | 'time'
  /** A time that goes on past 24 hours, 37:30. */
  | 'hours';

/** How something stands: done or agreed, soon due, late or wrong, no longer of interest; `other` says none of these. */
export type Tone = 'good' | 'warn' | 'bad' | 'quiet' | 'other';

/** A colour rule: cells take the tone where the formula holds. `TODAY()` may stand here, and nowhere else. */
export type Mark = {
  readonly when: string;
  readonly tone: Tone;
  /** The whole line takes it, and no other. */
  readonly line?: true;
};

type Holds = {
  readonly format?: Format;
  /** Figures stand at the right, days and times in the middle, texts at the left, unless this says otherwise. */
  readonly align?: 'left' | 'center' | 'right';
  /** Worked out. Where there is none, a person types. */
  readonly formula?: string;
  /** The words to choose from, or the column of another list that holds them: "By category.Category". */
  readonly choose?: readonly string[] | string;
  /** The words to choose from, each with its colour. */
  readonly states?: { readonly [word: string]: Tone | 'plain' };
  /** A rule of its own for what is typed: a formula that has to hold, and what is said where it does not. */
  readonly rule?: { readonly holds: string; readonly says: string };
  readonly marks?: readonly Mark[];
};

/** A cell with a name before or above it: something to fill in, or a result. */
export type Named = Holds & {
  readonly name: string;
  /** What stands above it, where its name is there for formulas alone. */
  readonly shown?: string;
  /** What stands in it as an example. */
  readonly value?: Value;
  /** It holds a setting: it stays when the example is left out. */
  readonly given?: true;
  /** A result that the sheet is made for. */
  readonly main?: true;
};

export type Column = Holds & {
  readonly head: string;
  /** In characters; without it, what its format and heading need. */
  readonly width?: number;
  /** The columns that must be filled in before a line is worked out; until then its cell shows nothing. */
  readonly needs?: readonly string[];
  /** Columns of which one must be filled in before a line is worked out. */
  readonly needsOne?: readonly string[];
  /**
   * The formula for all lines at once, [Price*] in place of [Price]: by it a total counts the lines in which this column shows
   * nothing, as in one put in. Without it, sums, products and ROUND are taken as they are.
   */
  readonly lines?: string;
  /** What stands here belongs to the workbook: it stays when the example is left out. */
  readonly given?: true;
  /** What stands under the list: its sum, or a formula. */
  readonly total?: 'sum' | string;
};

export type List = {
  /** By which formulas elsewhere name it. "Lines" where it is the only one. */
  readonly name?: string;
  readonly columns: readonly Column[];
  /** The example's lines: what is typed, in the order of the columns that have no formula; null for an empty cell. */
  readonly example: readonly (readonly (Value | null)[])[];
  /** How many lines there are, filled in or not. */
  readonly room: number;
  /** The words before the totals. */
  readonly total?: string;
  /** The height of a line in points, for lists to write into; 15 without it. */
  readonly tall?: number;
};

/** A line of results between or after lists, such as "Gross profit": a formula under each column of the list above it. */
export type Outcome = {
  readonly outcome: string;
  readonly under: { readonly [head: string]: string };
  readonly main?: true;
  readonly marks?: readonly Mark[];
};

export type Part = List | Outcome;

/** Whoever a form is from, or for: the words above, and a line for each thing to fill in. */
export type Party = { readonly title: string; readonly lines: readonly string[] };

type Common = {
  /** One line for the gallery, searched by it: who needs this and what it does. */
  readonly what: string;
  /** The name of the one sheet. */
  readonly sheet: string;
  /** What to do here, in the banner; a form has none, since it is handed on. */
  readonly how?: string;
  /**
   * Whether the example stands in the workbook. Where it does, dates are left out of it, since a year ages. Without this a
   * form and a summary have it, and the others come empty but for what is `given`.
   */
  readonly comes?: 'filled' | 'empty';
  /** Sentences under everything: which rule of the trade the sheet follows, what to do at the end. */
  readonly notes?: readonly string[];
  /** The sheet is longer than a page: as many pages down as it needs, headings repeated. A form and a summary are one page. */
  readonly pages?: 'many' | 'one';
  /** The page lies, or stands; without this it does as what is on it comes out larger. */
  readonly turned?: boolean;
  /**
   * The main results of the example, worked out by hand. "Subtotal" is a named cell, "Lines.Amount" the total under a
   * column, "Lines.Amount@2" its cell in the second line.
   */
  readonly results: { readonly [name: string]: Value };
};

/** Figures in rows, one after the other, with what they come to. */
export type Ledger = Common & {
  readonly shape: 'ledger';
  readonly top?: readonly Named[];
  readonly list: List;
  /** A short list at its right, such as sums by category. */
  readonly beside?: List;
  readonly after?: readonly Part[];
};

/** Things to be done or watched, each with how it stands. */
export type Tracker = Omit<Ledger, 'shape'> & { readonly shape: 'tracker' };

/** Several short lists and what they come to together. */
export type Summary = Common & {
  readonly shape: 'summary';
  /** The cell that says how many lines of the last list are printed; without it, all are, with all that follows. */
  readonly prints?: string;
  readonly top?: readonly Named[];
  readonly parts: readonly Part[];
};

/** One page that is handed to somebody. */
export type Form = Common & {
  readonly shape: 'form';
  /** Who it is from and who it is for, one above the other on the left. */
  readonly parties?: readonly Party[];
  /** Beside them on the right: numbers, dates. */
  readonly details?: readonly Named[];
  readonly parts: readonly Part[];
  /** Under the last list on the right: from the subtotal to what is due. */
  readonly sums?: readonly Named[];
  /** Beside them on the left: where the money goes. */
  readonly payment?: Party;
  /** Lines to sign on. */
  readonly signed?: readonly string[];
};

/** A week to write into: a day in each column. */
export type Planner = Common & {
  readonly shape: 'planner';
  /** After the day that the week starts on, which is named "Week starting". */
  readonly top?: readonly Named[];
  readonly list: Omit<List, 'columns'> & {
    readonly before: readonly Column[];
    /** Every day's column. */
    readonly day: Omit<Column, 'head'>;
    readonly after?: readonly Column[];
  };
  readonly after?: readonly Part[];
};

export type Kind = Ledger | Tracker | Summary | Form | Planner;
export type Shape = Kind['shape'];

// ---- A kind laid out ------------------------------------------------------------------------------------------------

/** What a cell is on its sheet; a design has a look for each. */
export type Role =
  | 'title'
  | 'how'
  | 'edge'
  /** In the narrow column before the banner's words. */
  | 'title-margin'
  | 'how-margin'
  | 'edge-margin'
  /** The words above or before a named cell. */
  | 'label'
  /** A named cell to fill in, a result, and the result that counts. */
  | 'field'
  | 'figure'
  | 'main'
  | 'party'
  | 'address'
  | 'head'
  /** The dates above a week's days. */
  | 'over'
  | 'cell'
  /** A cell of a list that is worked out. */
  | 'worked'
  /** The thin line that closes a list: what is put in above it counts. */
  | 'close'
  | 'total'
  | 'outcome'
  | 'note'
  | 'sign';

export type Place = { readonly row: number; readonly col: number };

export type LaidCell = Place & {
  readonly role: Role;
  readonly format: Format;
  /** `inset` is left, and a little away from the figures before it. */
  readonly align?: 'left' | 'center' | 'right' | 'inset';
  /** What the example has here, or the words of the sheet itself. */
  readonly value: Value | null;
  /** As a file keeps it, without "=". */
  readonly formula: string | null;
  /** A person fills it in. */
  readonly typed: boolean;
  /** It stays when the example is left out. */
  readonly given: boolean;
};

export type EntryRule = {
  /** "D7:D36". */
  readonly area: string;
  readonly type: 'list' | 'date' | 'decimal' | 'whole' | 'time' | 'custom';
  readonly from: string;
  readonly to?: string;
  readonly says: string;
  /** It says so, and takes what was typed all the same. */
  readonly tells?: true;
};

export type ColourRule = {
  readonly area: string;
  readonly formula: string;
  readonly tone: Tone;
  /** Where it holds, no rule after it counts. */
  readonly alone: boolean;
};

export type Laid = {
  readonly name: string;
  readonly cells: readonly LaidCell[];
  /** In points, of the rows that have a height of their own. */
  readonly heights: ReadonlyMap<number, number>;
  /** In characters, from column A. */
  readonly widths: readonly number[];
  readonly joined: readonly string[];
  readonly entryRules: readonly EntryRule[];
  readonly colourRules: readonly ColourRule[];
  /** The rows down to this one stay in sight; 0 for none. */
  readonly pinned: number;
  readonly landscape: boolean;
  readonly onePage: boolean;
  /** The row of headings that every page repeats. */
  readonly repeated: number | null;
  /** The last column and rows of a list of which only so many lines are printed as a cell says. */
  readonly printed: { readonly list: LaidList; readonly lines: Place } | null;
  readonly lists: readonly LaidList[];
  /** Cells by the names of `Kind.results`. */
  readonly named: ReadonlyMap<string, Place>;
};
