/**
 * The records of number formats and typing: a format code read once, what a cell shows, and what typed text stores.
 *
 * Positions and lengths in texts count UTF-16 code units. Everything here is plain data, shared and never changed
 * after it is made.
 */
import type { Refusal } from './refusal.ts';

/** A number as Excel sees it: fifteen significant decimal digits. The value is m × 10^-s, negated when `neg`. */
export type Decimal = {
  readonly neg: boolean;
  /** Never negative, of any length. */
  readonly m: bigint;
  /** Decimals of `m`; negative for a whole number written without its trailing zeros. */
  readonly s: number;
};

/** A rounded value as digit texts. */
export type FixedDigits = {
  /** At least one digit. */
  readonly int: string;
  /** As many digits as places were asked for. */
  readonly frac: string;
  /** The rounded value is zero, so no minus sign is drawn for it. */
  readonly zero: boolean;
};

// ---------------------------------------------------------------- format codes

export type FormatToken =
  | { readonly t: 'lit'; readonly v: string }
  | { readonly t: 'pad'; readonly v: string }
  | { readonly t: 'fill'; readonly v: string }
  | { readonly t: 'elapsed'; readonly unit: 'h' | 'm' | 's'; readonly n: number }
  | { readonly t: 'general' }
  | { readonly t: 'ampm'; readonly am: string; readonly pm: string }
  /** `k` is "M" where an "m" means minutes. */
  | { readonly t: 'date'; readonly k: 'y' | 'm' | 'd' | 'h' | 's' | 'M'; readonly n: number }
  | { readonly t: 'digit'; readonly v: '0' | '#' | '?' }
  | { readonly t: 'point' }
  | { readonly t: 'comma' }
  | { readonly t: 'percent' }
  | { readonly t: 'exp'; readonly sign: '+' | '-' }
  | { readonly t: 'slash' }
  | { readonly t: 'text' }
  /** A fraction's own denominator. */
  | { readonly t: 'denom'; readonly v: number }
  /** Parts of a second, `n` places of them (1 to 3). */
  | { readonly t: 'subsec'; readonly n: number };

export type FormatCondition = {
  readonly op: '<' | '<=' | '>' | '>=' | '=' | '<>';
  readonly value: number;
};

/** What a comma of a number does: group thousands, divide by a thousand, or stand as itself. */
export type CommaRole = 'group' | 'scale' | 'literal';

/** A section as read, before it is known what it draws. */
export type TokenizedSection = {
  readonly tokens: readonly FormatToken[];
  /** "#RRGGBB". */
  readonly color: string | null;
  readonly cond: FormatCondition | null;
  /** The names of months and days in the language it asks for; absent for English. */
  readonly names?: DateNames;
};

export type DateNames = {
  readonly months: readonly string[];
  readonly shortMonths: readonly string[];
  /** From Sunday. */
  readonly days: readonly string[];
  readonly shortDays: readonly string[];
};

/** What every analysed section has. In all of these a position is an index into `tokens`. */
type AnalysedSection = TokenizedSection & {
  /** It holds an "@", so no number is drawn by it. */
  readonly takesText: boolean;
};

export type NumberSection = AnalysedSection & {
  readonly kind: 'number';
  readonly intDigits: readonly number[];
  readonly decDigits: readonly number[];
  readonly point: number | null;
  readonly roles: ReadonlyMap<number, CommaRole>;
  readonly grouping: boolean;
  /** Nothing but placeholders and commas stands among the integer placeholders, so they can be grouped. */
  readonly unbroken: boolean;
  /** How many commas divide by a thousand. */
  readonly scale: number;
  readonly percents: number;
};

export type ScientificSection = AnalysedSection & {
  readonly kind: 'scientific';
  readonly exp: number;
  readonly intDigits: readonly number[];
  readonly decDigits: readonly number[];
  readonly expDigits: readonly number[];
  readonly roles: ReadonlyMap<number, CommaRole>;
  readonly percents: number;
  readonly expSign: '+' | '-';
};

export type FractionSection = AnalysedSection & {
  readonly kind: 'fraction';
  readonly slash: number;
  readonly intDigits: readonly number[];
  readonly numDigits: readonly number[];
  readonly denDigits: readonly number[];
  readonly fixedDen: number | null;
  readonly grouping: boolean;
  /** As a number section's, over the whole number's placeholders. */
  readonly unbroken: boolean;
};

export type DateSection = AnalysedSection & {
  readonly kind: 'date';
  /** The most decimals of a second shown, 0 to 3. */
  readonly subsec: number;
  /** A twelve-hour clock. */
  readonly twelve: boolean;
  /** Elapsed seconds alone: where days count from 1900, the one time format that shows a negative number. */
  readonly signedSeconds: boolean;
};

type PlainSection = AnalysedSection & { readonly kind: 'general' | 'text' | 'literal' };

export type FormatSection = NumberSection | ScientificSection | FractionSection | DateSection | PlainSection;

/** A format code read once. A fifth or later section is kept and never drawn. */
export type CompiledCode = {
  readonly code: string;
  readonly sections: readonly FormatSection[];
};

/** The section a number is drawn by. */
export type SectionChoice = {
  readonly section: FormatSection | null;
  /** The number's minus sign is drawn. */
  readonly signed: boolean;
  /** No section takes the number: the cell shows hashes. */
  readonly none: boolean;
};

// ---------------------------------------------------------------- what a cell shows

export type ShownValue = {
  /** Without the repeated fill characters; empty when `hashes`. */
  readonly text: string;
  /** The colour its section names, "#RRGGBB". */
  readonly color: string | null;
  /** `ch` is repeated after the first `at` characters of `text` until the column is full. */
  readonly fill: ShownFill | null;
  /** The cell is drawn full of "#". */
  readonly hashes: boolean;
};

export type ShownFill = { readonly at: number; readonly ch: string };

/** The room one cell has on screen, in device pixels. */
export type CellWidth = {
  /** What the text may take. */
  readonly avail: number;
  /** The width of "0"; positive. */
  readonly digit: number;
  readonly measure: (text: string) => number;
  /** The least that a text may count, before it turns into hashes; as wide as measured without it. */
  readonly least?: (text: string) => number;
};

/** The computer's way of drawing built-in formats. Made once a run. */
export type Locale = {
  readonly name: string;
  /** Built-in format id to its code. */
  readonly builtins: ReadonlyMap<number, string>;
  readonly decimal: string;
  readonly group: string;
  readonly own: OwnMarks;
};

/** How figures and lists are written at a computer, whatever cells are drawn with. */
export type OwnMarks = {
  readonly decimal: '.' | ',';
  /** As keys write it. */
  readonly thousands: string;
  /** Before the last three digits there stand two at a time, as in India: 1,00,000. */
  readonly pairs: boolean;
  /** What parts the fields of a list. */
  readonly list: string;
};

export type FormatOptions = {
  readonly locale?: Locale | null | undefined;
  readonly date1904?: boolean | undefined;
  /** Without it the whole answer, as in a column wide enough. */
  readonly width?: CellWidth | null | undefined;
};

// ---------------------------------------------------------------- typing

/** The computer's regional settings as read once a run. Pictures are in Windows' spelling. */
export type SystemSettings = {
  readonly name?: string | null | undefined;
  readonly shortDate?: string | null | undefined;
  readonly shortTime?: string | null | undefined;
  readonly longTime?: string | null | undefined;
  readonly currency?: string | null | undefined;
  /** "0": the money sign before the number, no space. */
  readonly currencyPositive?: string | null | undefined;
  /** "1": a minus before the money sign. */
  readonly currencyNegative?: string | null | undefined;
  readonly measure?: string | null | undefined;
  readonly paperSize?: string | null | undefined;
  readonly decimal?: string | null | undefined;
  readonly thousands?: string | null | undefined;
  /** How many digits stand together, from the last: "3;0", or "3;2;0" in India. */
  readonly grouping?: string | null | undefined;
  /** What parts a list. */
  readonly list?: string | null | undefined;
};

/** Which number of a typed date comes first. */
export type DateOrder = 'dmy' | 'mdy';

export type TypingLocale = {
  /** The money sign; empty when unknown. */
  readonly currency: string;
  readonly order: DateOrder;
  /** Dates are written with points between their numbers, "24.10.2026". */
  readonly points?: true;
};

/** For a built-in money format (5 to 8) the code a file stores in this computer's money, or null. */
export type MoneyCodes = (id: number) => string | null;

/** A calendar day: year, month from 1, day. */
export type Today = { readonly y: number; readonly m: number; readonly d: number };

/** The number format of the cell typed into. */
export type TypedCellFormat = {
  readonly numFmtId?: number | null | undefined;
  readonly code?: string | null | undefined;
};

export type TypingOptions = {
  readonly locale?: Partial<TypingLocale> | null | undefined;
  readonly today: Today;
  readonly date1904?: boolean | undefined;
  /** The text is a field of a text file. */
  readonly csv?: boolean | undefined;
  /** A formula reads the text as a number. */
  readonly coerce?: boolean | undefined;
  /** The text came along with others: what typing would refuse for how it is written stays text, as in a text file. */
  readonly lenient?: boolean | undefined;
};

/** A value with no formula behind it, as a cell holds it. */
export type PlainCellValue =
  | { readonly kind: 'n'; readonly v: number }
  | { readonly kind: 's'; readonly v: string }
  | { readonly kind: 'b'; readonly v: boolean }
  /** An error's text, such as "#N/A". */
  | { readonly kind: 'e'; readonly v: string }
  | { readonly kind: 'blank'; readonly v: null };

/** What typing stores: a value with its format, or a refusal. */
export type TypedValue = TypedContent | TypedRefusal;

export type TypedContent = PlainCellValue & {
  /** The built-in format the cell is to take, or null to keep its own. */
  readonly numFmtId: number | null;
  /** The text began with an apostrophe, which the cell's format remembers. */
  readonly quotePrefix: true | null;
  /** Only for an amount in euros in a text file: a format code of its own. */
  readonly numFmtCode?: string;
  readonly why?: undefined;
};

type TypedRefusal = {
  /** One sentence, shown unchanged. */
  readonly why: string;
  readonly kind?: undefined;
};

/** What a format code shows. */
export type FormatCategory = 'general' | 'text' | 'date' | 'number';

/** A text read as a number. */
export type NumberReading =
  | {
      readonly tooBig?: undefined;
      readonly value: number;
      readonly numFmtId: number | null;
      readonly exponent: boolean;
      readonly family: 'scientific' | 'currency' | 'percent' | 'grouped' | 'number';
      /** Where a euro sign stood. */
      readonly euro: 'before' | 'after' | null;
      readonly point: boolean;
    }
  /** Too large or too small for a cell: it stays text. */
  | { readonly tooBig: true; readonly numFmtId: number | null };

export type TimeReading = {
  /** Of a day; 1 or more for a length of time past a day. */
  readonly fraction: number;
  readonly fmt: number;
  /** Minutes or seconds of 60 or more. */
  readonly overflow: boolean;
};

export type DateReading = {
  readonly value: number;
  /** "unasked": a date with its month's name and a time, which has a value but takes no format. */
  readonly fmt: number | 'unasked';
};

/** What a typed format code becomes in the file. */
export type CodeAnswer = { readonly ok: true; readonly code: string; readonly builtin: number | null } | Refusal;

export type WrittenCode = { readonly ok: true; readonly code: string } | Refusal;

/** One decimal more or fewer; a null code when nothing changes. */
export type StepAnswer = { readonly ok: true; readonly code: string | null } | Refusal;
