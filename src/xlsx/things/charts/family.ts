/** A chart's part asked element by element: only what stands where the format puts it counts. */
import { decodeWords } from '../../read/spelling.ts';
import { children, isTrue, numberIn } from '../../read/tags.ts';
import type { Region, ThemeFacts } from '../../read/types.ts';
import type { ChartTextLook } from './types.ts';

/** An element's own children, asked for by name. */
export type Family = {
  readonly child: (local: string) => Region | null;
  readonly all: (local: string) => readonly Region[];
  readonly value: (local: string) => string | null;
  readonly number: (local: string) => number | null;
  readonly flag: (local: string, usual: boolean) => boolean;
};

export function familyOf(text: string, parent: Pick<Region, 'start' | 'end'> | null): Family {
  const list = parent === null ? [] : children(text, parent.start, parent.end);
  const child = (local: string) => list.find(({ tag }) => tag.local === local) ?? null;
  const value = (local: string) => child(local)?.tag.attrs.get('val') ?? null;
  return {
    child,
    all: local => list.filter(({ tag }) => tag.local === local),
    value,
    number: local => numberIn(value(local)),
    flag: (local, usual) => {
      const written = value(local);
      return written === null ? usual : isTrue(written);
    },
  };
}

export type Reading = {
  readonly text: string;
  readonly theme: ThemeFacts | null;
  readonly look: ChartTextLook;
};

export const textOf = (text: string, region: Region | null): string | null =>
  region === null ? null : decodeWords(text.slice(region.start, region.end));
