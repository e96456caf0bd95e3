/**
 * How far text rises above its line and falls below it, from the pixels of its em: Excel fits the letters to whole pixels
 * at the size they have on the screen, so a screen of another scale has figures of its own, not these scaled.
 */

export type Pair = readonly [rise: number, fall: number];

/** What the rule needs of a font. */
export type FaceFacts = {
  /** How far letters hang below their line, as a share of the em. */
  readonly descent: number;
  /** What the font asks for between its lines, likewise. */
  readonly lineGap: number;
  /** Pixels that letters fitted to the screen hang lower than drawn, by look. */
  readonly lower?: { readonly [look: string]: number };
};

/** `variant` is a look, a script or both, as `variantOf` of the heights names them. */
export function pairAt({ descent, lineGap, lower }: FaceFacts, variant: string, em: number): Pair {
  const [, look = 'plain', script] = /^(?:(plain|bold|italic|bolditalic)-?)?(super|sub)?$/.exec(variant) ?? [];
  const rise = Math.round(em * 1.004);
  const fall = Math.round(em * descent + (lower?.[look] ?? 0)) + 1;
  if (script === 'super') return [rise + Math.round(em * 0.165) + Math.round(em * lineGap), fall];
  const drop = script === 'sub' ? Math.round(em * 0.09) : 0;
  return [rise + drop, fall + drop];
}
