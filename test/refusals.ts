/** Why an answer refuses what was asked; null for one that does not. */
export const why = (answer: { readonly ok: boolean; readonly why?: string | null }): string | null =>
  answer.ok ? null : (answer.why ?? '');
