/** What was not done, and why: the one answer that a person reads as it stands. */
export type Refusal = {
  readonly ok: false;
  /** One whole sentence, shown unchanged. */
  readonly why: string;
  /** The refusal is a question of this kind: the same change asked for with the answer is made. */
  readonly ask?: string;
  /** The title a workbook gives its own question. */
  readonly title?: string | null;
  /** Before which character of what was typed the fault lies, where that is known. */
  readonly caret?: number | undefined;
};

export const refused = (why: string): Refusal => ({ ok: false, why });
