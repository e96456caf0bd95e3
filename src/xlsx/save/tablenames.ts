/** Formulas held to those that they are copies of, where tables were copied with them. */

/** What a formula calls each of some tables, in capitals, to what both sides call it here. */
type TableMarks = ReadonlyMap<string, string>;

/** The tables of a copied sheet as it calls them, and as its copy does. */
export type TwinMarks = { readonly was: TableMarks; readonly now: TableMarks };

export const NO_TWINS: TwinMarks = { was: new Map(), now: new Map() };

/** Strings, quoted sheets and brackets with what is in them; else a word. */
const PIECE =
  /"(?:[^"]|"")*"|'(?:[^']|'')*'|\[(?:'.|[^[\]']|\[(?:'.|[^[\]'])*\])*\]|[\p{L}_\\][\p{L}\p{M}\p{N}_.?\\]*(?![\p{L}\p{M}\p{N}_.?\\(!])/gsu;

/** A formula with each table by the name that both sides have for it. */
export const marked = (text: string, marks: TableMarks): string =>
  marks.size === 0 ? text : text.replace(PIECE, piece => marks.get(piece.toUpperCase()) ?? piece);
