/**
 * Parts in which elements of the format's own have a prefix. XML lets a program write `<x:row>` where Excel writes `<row>`,
 * which says the same. Whoever reads and changes such a part has it as Excel writes it.
 *
 * A part with one prefix throughout goes back to the file as it came. Programs that fill in a workbook of Excel's write only
 * what they put in that way, `<x:c xmlns:x="…">` among plain cells: once it is changed, such a part is written without.
 */
import { readTag, rootTag } from './tags.ts';

const MAIN =
  '["\'](?:http://schemas.openxmlformats.org/spreadsheetml/2006/main|http://purl.oclc.org/ooxml/spreadsheetml/main)["\']';
const NAME = '[A-Za-z_][\\w.-]*';

/** The tag of an element without a prefix. */
const PLAIN_TAG = /<\/?[A-Za-z_][\w.-]*[\s/>]/;

type WithoutPrefix = {
  readonly text: string;
  /** What every element has in the file; '' where the part goes back without. */
  readonly prefix: string;
};

/** Null for a part that has no such prefix, as nearly all, and for one where it is not certain what it stands for. */
export function withoutPrefix(text: string): WithoutPrefix | null {
  const root = rootTag(text);
  // `<x:worksheet xmlns:x="…">`
  const prefix = root?.name.slice(0, -root.local.length - 1) ?? '';
  const isMain = prefix !== '' && IS_MAIN.test(`"${root?.attrs.get(`xmlns:${prefix}`)}"`);
  return (isMain ? withoutOne(text, prefix) : null) ?? withoutAny(text);
}

/** A part that would come back with its prefix as it was; null for any other. */
function withoutOne(text: string, prefix: string): WithoutPrefix | null {
  if (text.includes('<!') || /xmlns\s*=/.test(text) || PLAIN_TAG.test(text)) return null;
  const declared = new RegExp(`xmlns:${prefix.replaceAll('.', '\\.')}(?=\\s*=)`, 'g');
  // Declared again further in, it may stand for something else there, and another may stand for the same.
  if (text.match(declared)?.length !== 1 || bindsMain(text, text.search(declared) + 1)) return null;
  const plain = text.replaceAll(`<${prefix}:`, '<').replaceAll(`</${prefix}:`, '</').replace(declared, 'xmlns');
  return { text: plain, prefix };
}

export const withPrefix = (text: string, prefix: string): string =>
  text.replace(/<(\/?)(?=[A-Za-z_][\w.-]*[\s/>])/g, `<$1${prefix}:`).replace(/\sxmlns(?=\s*=)/, `$&:${prefix}`);

// ---- Here and there -------------------------------------------------------------------------------------------------

const BINDS = new RegExp(`xmlns:${NAME}\\s*=\\s*${MAIN}`, 'y');

/** Whether a prefix is said to stand for the main namespace anywhere from a place on. */
function bindsMain(text: string, from = 0): boolean {
  for (let at = text.indexOf('xmlns:', from); at >= 0; at = text.indexOf('xmlns:', at + 1)) {
    BINDS.lastIndex = at;
    if (BINDS.test(text)) return true;
  }
  return false;
}

function withoutAny(text: string): WithoutPrefix | null {
  if (!bindsMain(text)) return null;
  // What stands where no prefix means something else keeps its own, and what declares that.
  const plain = unprefixed(text, false) ?? unprefixed(text, true);
  return plain === null || plain === text ? null : { text: plain, prefix: '' };
}

/** What names stand for at a place: whether one without a prefix is the format's own, and which prefixes say that it is. */
type Scope = { readonly plain: boolean | null; readonly prefixes: readonly string[] };

/** Two programs may have had a hand in a part, hardly more. */
const MOST_PREFIXES = 8;

const IS_MAIN = new RegExp(`^${MAIN}$`);
const DECLARATION = new RegExp(`\\s+xmlns:${NAME}\\s*=\\s*${MAIN}`, 'g');

/** A start tag written in the plain way, which declares nothing. */
const USUAL = /<([\w:.-]+)(?: (?!xmlns)[\w:.-]+="[^"<>]*")*\s*\/?>/y;

/**
 * The part with the prefixes taken off; null where that would make something else of an element, or, unless declarations
 * stay, where one needs its prefix.
 */
function unprefixed(text: string, declarationsStay: boolean): string | null {
  const pieces: string[] = [];
  const open: { readonly name: string; readonly now: string; readonly outer: Scope | null }[] = [];
  let scope: Scope | null = null;
  let copied = 0;
  const write = (from: number, to: number, now: string): void => {
    pieces.push(text.slice(copied, from), now);
    copied = to;
  };
  for (let at = text.indexOf('<'), next = at; at >= 0; at = text.indexOf('<', next)) {
    const second = text[at + 1];
    if (second === '!' || second === '?') {
      const close = text.startsWith('<!--', at) ? '-->' : second === '?' ? '?>' : ']]>';
      next = text.indexOf(close, at) + close.length;
      if (next < close.length) return null;
      continue;
    }
    if (second === '/') {
      next = text.indexOf('>', at) + 1;
      const opened = open.pop();
      if (opened === undefined || !text.startsWith(`${opened.name}>`, at + 2)) return null;
      if (opened.now !== opened.name) write(at, next, `</${opened.now}>`);
      scope = opened.outer;
      continue;
    }
    USUAL.lastIndex = at;
    const usual = USUAL.exec(text);
    const tag = usual === null ? readTag(text, at) : null;
    const name = usual?.[1] ?? tag?.name;
    if (name === undefined) return null;
    next = usual === null ? tag!.end : USUAL.lastIndex;

    const outer: Scope | null = scope;
    const declares = tag !== null && [...tag.attrs.keys()].some(one => one.startsWith('xmlns'));
    const here: Scope = declares || outer === null ? scopeOf(tag?.attrs ?? new Map(), outer) : outer;
    const colon = name.indexOf(':');
    const isMain = colon < 0 ? here.plain === true : here.prefixes.includes(name.slice(0, colon));
    if (here.prefixes.length > MOST_PREFIXES) return null;
    // Every plain name is the format's own once the root is.
    if (outer === null ? !isMain || here.plain === false : colon < 0 && here.plain === null) return null;
    const loses = colon >= 0 && isMain && here.plain !== false;
    if (colon >= 0 && isMain && !loses && !declarationsStay) return null;
    const now = loses ? name.slice(colon + 1) : name;
    if (loses || declares) {
      const rest = text.slice(at + 1 + name.length, next);
      const left = declarationsStay ? rest : rest.replace(DECLARATION, '');
      const own = outer === null && here.plain === null ? ` xmlns=${MAIN_OF.exec(rest)?.[0]}` : '';
      write(at, next, `<${now}${own}${left}`);
    }
    if (text[next - 2] !== '/') {
      open.push({ name, now, outer });
      scope = here;
    }
  }
  return open.length > 0 ? null : pieces.join('') + text.slice(copied);
}

const MAIN_OF = new RegExp(MAIN);

function scopeOf(attrs: ReadonlyMap<string, string>, outer: Scope | null): Scope {
  let plain = outer?.plain ?? null;
  const prefixes = new Set(outer?.prefixes);
  for (const [name, value] of attrs) {
    const isMain = IS_MAIN.test(`"${value}"`);
    if (name === 'xmlns') plain = isMain;
    else if (name.startsWith('xmlns:') && isMain) prefixes.add(name.slice(6));
    else if (name.startsWith('xmlns:')) prefixes.delete(name.slice(6));
  }
  return { plain, prefixes: [...prefixes] };
}
