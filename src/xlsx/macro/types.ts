/**
 * The records of a workbook's macros: the project they are kept in, the values they work with, what a run asks of the
 * workbook and what it answers.
 */
import type { Area, CellPlace } from '../read/types.ts';

// ---- The project ------------------------------------------------------------------------------------------------------

/** "document" is the workbook's or a sheet's own module. */
export type ModuleKind = 'standard' | 'document' | 'class' | 'form';

/** Lines are lines of the module's code, counted from 0; a locked project gives none. */
type Span = { readonly at?: number; readonly end?: number };

export type MacroProcedure = Span & {
  readonly name: string;
  readonly kind: 'Sub' | 'Function' | 'Property';
  readonly private: boolean;
  /** Whether values can be given to it. */
  readonly takes: boolean;
};

export type MacroModule = {
  readonly name: string;
  readonly kind: ModuleKind;
  /** As the file keeps it, Attribute lines and all; null when the project is locked, as `code` is. */
  readonly source: string | null;
  /** As the macro editor shows it, its lines joined by CR LF. */
  readonly code: string | null;
  readonly procedures: readonly MacroProcedure[];
};

/** A macro that a person can run, under the label of Excel's own list. */
export type MacroItem = Span & { readonly module: string; readonly name: string; readonly label: string };

export type MacroProject = {
  readonly ok: true;
  readonly codePage: number;
  readonly locked: boolean;
  readonly modules: readonly MacroModule[];
  readonly macros: readonly MacroItem[];
};

/** A module's code as the editor shows it, to be put into a project. */
export type ModuleCode = { readonly name: string; readonly code: string };

// ---- Values -----------------------------------------------------------------------------------------------------------

export type NumberKind = 'Integer' | 'Long' | 'Double';

export type MacroNumber = {
  readonly vt: NumberKind;
  readonly v: number;
  /** Set when the number came from a Variant, a cell's value for one. */
  readonly variant?: true;
};

export type MacroEmpty = { readonly vt: 'Empty' };
export type MacroNothing = { readonly vt: 'Nothing' };

/** A value handed to a member; none where its place was left empty. */
export type MacroArgument = { readonly value?: MacroValue | undefined };

/** One of Excel's objects. Its members are found without regard to capitals. */
export type MacroObject = {
  readonly vt: 'Object';
  /** "block of cells": what refusals call it. */
  readonly kind: string;
  /** What it stands for where a value is wanted. */
  defaultValue(): MacroValue;
  get(name: string, args: readonly MacroArgument[]): MacroValue;
  set(name: string, value: MacroValue): void;
  call(name: string, args: readonly MacroArgument[]): MacroValue;
  item(args: readonly MacroArgument[]): MacroValue;
};

export type MacroValue = MacroEmpty | MacroNothing | MacroNumber | string | boolean | MacroObject;

// ---- What a run asks of the workbook ----------------------------------------------------------------------------------

/** The statement that something is done for, to be named when it cannot be done; lines count from 1. */
export type MacroPlace = { readonly module: string; readonly line: number };

export type HostSheet = {
  /** The position of its tab, by which the host's other operations name it. */
  readonly index: number;
  readonly name: string;
  /** The module of the project that is this sheet's own: `codeName` of its part. Null when the part names none. */
  readonly codeName: string | null;
  /** False for a chart sheet and other sheets without cells. */
  readonly hasCells: boolean;
  readonly hidden: boolean;
};

/** How a change of looks is named: the properties of the rail's `format`. */
export type HostFormat =
  | { readonly property: 'numFmtCode'; readonly value: string }
  | { readonly property: 'hAlign'; readonly value: 'center' | 'left' | 'right' | 'general' }
  | { readonly property: 'vAlign'; readonly value: 'bottom' | 'center' | 'top' }
  | { readonly property: 'wrap' | 'shrink' | 'bold' | 'italic'; readonly value: boolean }
  /** RRGGBB; a fill also "none". */
  | { readonly property: 'color' | 'fill'; readonly value: string };

/**
 * What a recorded macro says of cells that are so already. `fillPattern` "solid" is a fill of one colour, `patternColor`
 * its second colour left automatic; the tints are how much a colour of the font, the fill and its pattern is lightened.
 */
export type HostState =
  | { readonly property: 'merged' | 'addIndent'; readonly value: false }
  | { readonly property: 'rotation' | 'indent' | 'fontTint' | 'fillTint' | 'patternTint'; readonly value: 0 }
  | { readonly property: 'readingOrder'; readonly value: 'context' }
  | { readonly property: 'fillPattern'; readonly value: 'solid' }
  | { readonly property: 'patternColor'; readonly value: 'automatic' };

export type Direction = 'up' | 'down' | 'left' | 'right';

/**
 * The workbook as a run reaches it. Whatever it will not do it throws as a `HostRefusal` (`values.ts`) with a whole
 * sentence.
 *
 * Changes may be gathered and made later: at the next question that could see them, and at the latest in `settle`. A
 * change refused then is thrown with the `place` it was asked with, so that the sentence names its own line. Every
 * question answers as if all changes asked for before it had been made.
 */
export type MacroHost = {
  /** In tab order; the same all through a run. */
  sheets(): readonly HostSheet[];
  /** The module that is the workbook's own; null when the workbook names none. */
  bookCodeName(): string | null;
  /** The sign that this computer writes before decimals: texts that a macro makes of numbers have it. */
  decimal(): string;
  /**
   * What a cell holds: Empty, a text, True or False, or a Double with the mark `variant`. Refuses an error value, and a
   * formula's answer that waits to be worked out.
   */
  read(sheet: number, row: number, col: number): MacroValue;
  /** What Excel makes of the number in a cell for its number format (`shown.ts`): `Value` can be no plain number. */
  shows(sheet: number, row: number, col: number): 'number' | 'date' | 'money';
  /**
   * Puts a value in a cell: a text as if an American typed it, a number whole, Empty and empty text to empty it. A text
   * that begins with "=" is a formula, in "r1c1" with its references counted from the cell; one that Excel would let
   * spill is refused, for a macro's formulas never do.
   */
  write(sheet: number, row: number, col: number, value: MacroValue, how: 'value' | 'r1c1', place: MacroPlace): void;
  /** A number format is an American code, whatever the computer's settings: "m/d/yyyy" is the built-in format 14. */
  format(sheet: number, area: Area, change: HostFormat, place: MacroPlace): void;
  clear(sheet: number, area: Area, place: MacroPlace): void;
  /** The width of a stretch of columns in characters. */
  width(sheet: number, from: number, to: number, chars: number, place: MacroPlace): void;
  /** Refuses unless every cell of the block is so already. */
  unless(sheet: number, area: Area, state: HostState): void;
  /** Where Ctrl+arrow lands. */
  jump(sheet: number, from: CellPlace, direction: Direction): CellPlace;
  /** The block with every joined area whole that it touches. */
  joined(sheet: number, area: Area): Area;
  /** Makes all that was gathered. Called once, when a run has come to its end. */
  settle(): void;
};

// ---- A run ------------------------------------------------------------------------------------------------------------

/** Where a run starts: the sheet in front, its chosen cells and the active one. */
export type MacroStart = { readonly sheet: number; readonly area: Area; readonly active: CellPlace };

/** Where a macro is. The maps keep what was chosen on the sheets it has left. */
export type MacroState = {
  sheet: number;
  area: Area;
  active: CellPlace;
  readonly areas: Map<number, Area>;
  readonly actives: Map<number, CellPlace>;
};

/** The kinds a variable can have. */
export type VariableKind =
  'variant' | 'integer' | 'long' | 'double' | 'string' | 'boolean' | 'range' | 'object' | 'worksheet';

export type MacroVariable = { value: MacroValue; readonly kind: VariableKind; readonly constant: boolean };

export type MacroVariables = ReadonlyMap<string, Readonly<MacroVariable>>;

/**
 * What module variables and Static ones hold between runs, by names in lower case. A run never changes the memory it is
 * given: it answers another.
 */
export type MacroMemory = {
  readonly modules: ReadonlyMap<string, MacroVariables>;
  readonly statics: ReadonlyMap<string, MacroVariables>;
};

export type MacroRun =
  | { readonly ok: true; readonly state: MacroState; readonly memory: MacroMemory }
  | {
      readonly ok: false;
      readonly why: string;
      /** The line it stopped at, when it had begun. */
      readonly line?: number;
      /** The line that the sentence names. */
      readonly place?: MacroPlace;
      /** True when it was refused before anything ran. */
      readonly before?: true;
    };

// ---- Recording --------------------------------------------------------------------------------------------------------

/** One thing done while a macro is recorded. */
export type RecordStep =
  | {
      readonly kind: 'type';
      readonly ref: string;
      readonly row: number;
      readonly col: number;
      readonly text: string;
      /** Whether an Excel set up for the United States reads the text as it was read here. */
      readonly sameInAmerica: boolean;
    }
  | { readonly kind: 'clear'; readonly ref: string }
  | {
      readonly kind: 'format';
      readonly ref: string;
      readonly attr: string;
      readonly to: unknown;
      /** For a number format. */
      readonly code?: string | null;
    }
  | { readonly kind: 'width'; readonly from: number; readonly to: number; readonly chars: number };

export type MacroRecording = {
  /** Lines recorded so far. */
  readonly steps: number;
  /** A clause why a step is not recorded, or null. */
  problem(step: RecordStep): string | null;
  /** Records a step, or answers with its problem. */
  add(step: RecordStep): string | null;
  /** The macro's text. */
  code(): string;
};
