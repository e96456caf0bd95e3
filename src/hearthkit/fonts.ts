/**
 * Which typeface to draw a text in when the one it names is not on this computer: first one whose letters are exactly as
 * wide, so that what fits in a cell still fits; else one that looks alike; else the browser's plain face. Whoever shows the
 * text tells the person, in one sentence, what stands in for what.
 */

type Generic = 'sans-serif' | 'serif' | 'monospace';

type Family = { readonly generic: Generic; readonly substitutes: readonly string[] };

/** What fits where a narrow face was meant to stand. */
const NARROW = 'Arial Narrow, Liberation Sans Narrow, Roboto Condensed';

const FAMILIES: readonly (readonly [names: string, generic: Generic, substitutes: string])[] = [
  ['Calibri, Calibri Light', 'sans-serif', 'Carlito'],
  ['Aptos Narrow', 'sans-serif', `${NARROW}, Calibri, Carlito`],
  ['Aptos, Aptos Display', 'sans-serif', 'Segoe UI, Selawik, Open Sans, Liberation Sans, Arial'],
  ['Arial, Helvetica, Helvetica Neue', 'sans-serif', 'Arial, Liberation Sans, Arimo, Helvetica, Nimbus Sans'],
  ['Arial Narrow', 'sans-serif', 'Liberation Sans Narrow, Nimbus Sans Narrow'],
  ['Segoe UI', 'sans-serif', 'Selawik, Open Sans, Noto Sans'],
  ['Verdana, Tahoma', 'sans-serif', 'DejaVu Sans, Verdana'],
  ['Trebuchet MS', 'sans-serif', 'Fira Sans'],
  ['Century Gothic', 'sans-serif', 'URW Gothic'],
  ['Comic Sans MS', 'sans-serif', 'Comic Relief, Comic Neue'],
  ['Cambria', 'serif', 'Caladea'],
  ['Times New Roman, Times', 'serif', 'Times New Roman, Liberation Serif, Tinos, Nimbus Roman'],
  ['Georgia', 'serif', 'Gelasio'],
  ['Garamond', 'serif', 'EB Garamond'],
  ['Palatino Linotype, Book Antiqua', 'serif', 'Palatino Linotype, TeX Gyre Pagella, P052'],
  ['Bookman Old Style', 'serif', 'Bookman URW'],
  ['Century Schoolbook, Century', 'serif', 'C059'],
  ['Courier New, Courier', 'monospace', 'Courier New, Liberation Mono, Cousine, Nimbus Mono PS'],
  ['Consolas', 'monospace', 'Inconsolata, DejaVu Sans Mono'],
  ['Lucida Console', 'monospace', 'DejaVu Sans Mono'],
];

const BY_NAME: ReadonlyMap<string, Family> = new Map(
  FAMILIES.flatMap(([names, generic, substitutes]) =>
    names.split(', ').map(name => {
      const others = substitutes.split(', ').filter(other => other !== name);
      return [name.toLowerCase(), { generic, substitutes: others }] as const;
    }),
  ),
);

const UNKNOWN: Family = { generic: 'sans-serif', substitutes: [] };

const UNKNOWN_NARROW: Family = { generic: 'sans-serif', substitutes: NARROW.split(', ') };

const familyOf = (name: string): Family =>
  BY_NAME.get(name.toLowerCase()) ?? (/narrow|condensed/i.test(name) ? UNKNOWN_NARROW : UNKNOWN);

type Resolution = {
  /** The typeface asked for. */
  readonly name: string;
  /** The typeface to draw with; null for the browser's plain one. */
  readonly face: string | null;
  /** It is the typeface asked for. */
  readonly exact: boolean;
  readonly generic: Generic;
};

/** The typefaces worth looking for on a computer that is to draw these fonts. */
export function candidatesFor(fontNames: readonly string[]): readonly string[] {
  return [...new Set(fontNames.flatMap(name => [name, ...familyOf(name).substitutes]))];
}

export function substituteFor(name: string, available: (typeface: string) => boolean): Resolution {
  const { generic, substitutes } = familyOf(name);
  const exact = available(name);
  return { name, face: exact ? name : (substitutes.find(available) ?? null), exact, generic };
}

/** The font-family list to draw with. A file chooses the name, so nothing in it may end the quotes round it. */
export function fontStack({ face, generic }: Resolution): string {
  const safe = face?.replace(/["\\\p{Cc}]/gu, '') ?? '';
  return safe === '' ? generic : `"${safe}", ${generic}`;
}

export class SubstitutionLog {
  readonly #substituted = new Map<string, Resolution>();

  record(resolution: Resolution): void {
    if (!resolution.exact) this.#substituted.set(resolution.name, resolution);
  }

  /** One sentence naming every typeface that something stands in for, or an empty text. */
  summary(program: string): string {
    if (this.#substituted.size === 0) return '';
    const pairs = Array.from(this.#substituted.values(), ({ name, face }) =>
      face === null ? `${name} (drawn in a plain face)` : `${name} (drawn in ${face})`,
    );
    return `Text may look different from ${program}, because this computer does not have ${pairs.join(', ')}.`;
  }
}
