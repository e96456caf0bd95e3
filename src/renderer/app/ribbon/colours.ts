/** Colours to choose from, as small fields of their own colour. Each carries the action that every one of them has. */
import type { NamedColour, TabPalette } from '../../../bridge/types.ts';
import { button, el } from '../elements.ts';

type Data = Readonly<Record<string, string | number>>;

/** `now` marks the one that is chosen. */
export function swatch(action: string, { hex, name }: NamedColour, data: Data = { hex }, now?: boolean): HTMLElement {
  const made = button('', action, data, 'cv-swatch');
  made.style.backgroundColor = `#${hex.replace('#', '')}`;
  made.title = name;
  made.ariaLabel = name;
  if (now !== undefined) made.ariaPressed = String(now);
  return made;
}

/** A colour before the words that name it. */
export function chip(hex: string): HTMLElement {
  const made = el('span', 'cv-chip');
  made.style.backgroundColor = `#${hex}`;
  return made;
}

/** Colours by their six digits, the one that stands now marked. */
export const swatches = (
  action: string,
  colours: readonly NamedColour[],
  now: string | null | undefined,
): readonly HTMLElement[] => colours.map(colour => swatch(action, colour, { hex: colour.hex }, colour.hex === now));

/** "Accent 1, 40% lighter". */
export function shadeName(name: string, tint: number): string {
  const percent = Math.round(Math.abs(tint) * 100);
  return tint === 0 ? name : `${name}, ${percent}% ${tint > 0 ? 'lighter' : 'darker'}`;
}

/** The theme's colours with their shades under them, and the standard ones; each carries `data` and what it stands for. */
export function palette(
  action: string,
  { theme, standard }: TabPalette,
  data: Data,
): { readonly shades: HTMLElement; readonly plain: HTMLElement } {
  // Each row is one shade of every colour of the theme.
  const rows = (theme[0]?.colours ?? []).map((_, row) =>
    theme.map(({ name, colours }) => {
      const { theme: slot, tint, hex } = colours[row]!;
      return swatch(action, { hex, name: shadeName(name, tint) }, { ...data, theme: slot, tint });
    }),
  );
  const [shades, plain] = [el('div', 'cv-palette-theme'), el('div', 'cv-palette-standard')];
  shades.style.gridTemplateColumns = `repeat(${theme.length}, 22px)`;
  shades.append(...rows.flat());
  plain.append(...standard.map(({ rgb, name }) => swatch(action, { hex: rgb, name }, { ...data, rgb })));
  return { shades, plain };
}
