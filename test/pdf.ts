/** A PDF as a check reads it, as far as the browser engine writes one: how large each page is, and the words on it. */
import { inflateSync } from 'node:zlib';

export type PdfPage = {
  /** In points, across and down. */
  readonly size: readonly [number, number];
  /** What is written there in the order it was drawn, its pieces apart by a line. */
  readonly text: string;
  /** How many pictures are on it. */
  readonly pictures: number;
};

/** A font chosen, letters shown, an object put there, the end of a text. */
const WRITING = /\/(\w+) [\d.-]+ Tf|((?:<[\da-fA-F]*>|\[[^\]]*\]) ?T[jJ])|\/(\w+) Do|\bET\b/g;

type Part = { readonly head: string; readonly stream: () => string };

export function readPdf(bytes: Uint8Array): readonly PdfPage[] {
  const parts = partsOf(Buffer.from(bytes).toString('latin1'));
  const at = (ref: string | undefined): Part => parts.get(Number(ref)) ?? { head: '', stream: () => '' };
  const letters = new Map<string, ReadonlyMap<string, string>>();
  const lettersOf = (font: string): ReadonlyMap<string, string> => {
    let known = letters.get(font);
    if (known === undefined) {
      const map = /\/ToUnicode (\d+) 0 R/.exec(at(font).head)?.[1];
      letters.set(font, (known = lettersIn(at(map).stream())));
    }
    return known;
  };

  /** What a page writes, and what it puts on itself as pieces of their own. */
  const written = ({ head, stream }: Part, content: string = stream()): Pick<PdfPage, 'text' | 'pictures'> => {
    const named = (kind: string): ReadonlyMap<string, string> => {
      const dictionary = new RegExp(`/${kind} <<([^>]*)>>`).exec(head)?.[1] ?? '';
      return new Map(Array.from(dictionary.matchAll(/\/(\w+) (\d+) 0 R/g), ([, name, ref]) => [name!, ref!]));
    };
    const [fonts, objects] = [named('Font'), named('XObject')];
    let text = '';
    let pictures = 0;
    let font: ReadonlyMap<string, string> = new Map();
    for (const [command, set, show, put] of content.matchAll(WRITING)) {
      if (set !== undefined) font = lettersOf(fonts.get(set) ?? '');
      for (const [, codes = ''] of show?.matchAll(/<([\da-fA-F]*)>/g) ?? []) {
        for (const code of codes.match(/.{4}/g) ?? []) text += font.get(code.toLowerCase()) ?? '\ufffd';
      }
      if (command === 'ET') text += '\n';
      const object = at(objects.get(put ?? ''));
      if (object.head.includes('/Subtype /Image')) pictures++;
      if (!object.head.includes('/Subtype /Form')) continue;
      const inner = written(object);
      text += inner.text;
      pictures += inner.pictures;
    }
    return { text, pictures };
  };

  return [...parts.values()]
    .filter(({ head }) => /\/Type \/Page\b/.test(head))
    .map(page => {
      const box = /\/MediaBox \[([^\]]*)\]/.exec(page.head)![1]!.trim().split(/\s+/).map(Number);
      const content = /\/Contents (\d+) 0 R/.exec(page.head)?.[1];
      const { text, pictures } = written(page, at(content).stream());
      return { size: [box[2]!, box[3]!], text: text.split('\n').map(asRead).join('\n'), pictures };
    });
}

/** Joined letters one by one; those of scripts written from the right are drawn from the left. */
function asRead(line: string): string {
  const letters = line.normalize('NFKC');
  return /[\u0590-\u08ff]/.test(letters) ? [...letters].reverse().join('') : letters;
}

/** By number. */
function partsOf(file: string): ReadonlyMap<number, Part> {
  const parts = new Map<number, Part>();
  for (const begun of file.matchAll(/(?:^|\n)(\d+) 0 obj\n/g)) {
    const start = begun.index + begun[0].length;
    const end = file.indexOf('endobj', start);
    const data = file.indexOf('stream\n', start);
    const hasStream = data >= 0 && data < end;
    const head = file.slice(start, hasStream ? data : end);
    const length = Number(/\/Length (\d+)/.exec(head)?.[1]);
    const from = data + 'stream\n'.length;
    parts.set(Number(begun[1]), {
      head,
      stream: () => {
        const held = Buffer.from(file.slice(from, from + length), 'latin1');
        return (head.includes('/FlateDecode') ? inflateSync(held) : held).toString('latin1');
      },
    });
  }
  return parts;
}

/** A font's letters by their codes. */
function lettersIn(map: string): ReadonlyMap<string, string> {
  const letters = new Map<string, string>();
  const textOf = (hex: string): string => Buffer.from(hex, 'hex').swap16().toString('utf16le');
  const code = (value: number): string => value.toString(16).padStart(4, '0');
  for (const [, chars = ''] of map.matchAll(/beginbfchar([\s\S]*?)endbfchar/g)) {
    for (const [, from, to] of chars.matchAll(/<(\w+)> <(\w+)>/g)) letters.set(from!.toLowerCase(), textOf(to!));
  }
  for (const [, ranges = ''] of map.matchAll(/beginbfrange([\s\S]*?)endbfrange/g)) {
    for (const [, first, last, to] of ranges.matchAll(/<(\w+)> <(\w+)> <(\w+)>/g)) {
      const start = Number.parseInt(first!, 16);
      for (let at = start; at <= Number.parseInt(last!, 16); at++) {
        letters.set(code(at), textOf(code(Number.parseInt(to!, 16) + at - start)));
      }
    }
  }
  return letters;
}
