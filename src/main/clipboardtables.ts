/**
 * Tables as a web page or a document puts them on the clipboard. Their plain text keeps no table's shape: a paragraph in a
 * cell begins a new line there, and a joined cell moves what follows it. So the cells are taken from the HTML, and only the
 * text of them: no looks, no links.
 *
 * The markup is read as a browser reads it, as far as tables go, in one pass and without building more than its cells.
 */
import { decodeEntities } from '../xlsx/read/tags.ts';
import { raggedRowsOf, textOf } from './clipboard.ts';

/** What stands one under the other, in a cell or beside all tables. */
type Flow = {
  readonly lines: (string | Table)[];
  line: string;
  /** The line ends with a space. It is kept, for a line of very many pieces is put together only once. */
  isSpaced: boolean;
};
type Cell = { readonly flow: Flow; readonly across: number; readonly down: number };
type Table = {
  readonly rows: Cell[][];
  /** The cell that is being read. */
  cell: Cell | null;
};

/** More cells than a paste takes: the plain text then says what is too much. */
const MOST_CELLS = 500_000;
/** Tables in tables, as pages lay themselves out; what lies deeper is text of the cell around it. */
const MOST_NESTED = 30;

/**
 * The text to paste for a table on the clipboard, a tab between its cells; null where there is none, or where the plain text
 * has the same cells: a spreadsheet writes every space of them there.
 */
export function tableText(html: string, text: string): string | null {
  if (!/<table/i.test(html)) return null;
  const rows = rowsOf(flowOf(html));
  if (rows === null || sameCells(rows, raggedRowsOf(text))) return null;
  return textOf(rows);
}

type Rows = readonly (readonly string[])[];

/** Whether two tables are alike but for white space, which a page may write as it likes. */
function sameCells(rows: Rows, others: Rows): boolean {
  const bare = (row: readonly string[] = []): string => row.map(cell => cell.replace(/\s+/g, ' ').trim()).join('\t');
  return rows.length === others.length && rows.every((row, at) => bare(row).trimEnd() === bare(others[at]).trimEnd());
}

// ---- The markup ---------------------------------------------------------------------------------------------------------------

/** What begins a line of its own and ends it. */
const BLOCKS: ReadonlySet<string> = new Set(
  'address article aside blockquote body center dd div dl dt fieldset figcaption figure footer form h1 h2 h3 h4 h5 h6 header hr html li main nav ol p pre section ul'.split(
    ' ',
  ),
);
/** Elements whose content is no markup, and nobody sees it. */
const UNREAD: ReadonlySet<string> = new Set(['script', 'style', 'title', 'textarea', 'noscript', 'xml']);
const VOID: ReadonlySet<string> = new Set('area base br col embed hr img input link meta source wbr'.split(' '));
const HIDDEN = /\sstyle\s*=\s*(?:"[^"]*|'[^']*|\S*)display\s*:\s*none|\shidden(?=[\s=>/]|$)/i;

function flowOf(html: string): Flow {
  const page: Flow = { lines: [], line: '', isSpaced: false };
  const tables: OpenTables = { open: [], deeper: 0 };
  const here = (): Flow => tables.open.findLast(({ cell }) => cell !== null)?.cell?.flow ?? page;
  /** What is not shown, up to its end. */
  let hidden: { readonly name: string; depth: number } | null = null;
  let at = 0;
  while (at < html.length) {
    const tag = html.indexOf('<', at);
    const end = tag < 0 ? html.length : tag;
    if (end > at && hidden === null) write(here(), html.slice(at, end));
    if (tag < 0) break;
    if (html.startsWith('<!--', tag)) {
      const close = html.indexOf('-->', tag + 4);
      at = close < 0 ? html.length : close + 3;
      continue;
    }
    const found = NAME.exec(html.slice(tag, tag + 40));
    if (found === null) {
      // "<!" and "<?" begin what is no text; any other sign stands for itself.
      const isMarkup = /^<[!?/]/.test(html.slice(tag, tag + 2));
      if (!isMarkup && hidden === null) write(here(), '<');
      at = isMarkup ? tagEnd(html, tag) : tag + 1;
      continue;
    }
    at = tagEnd(html, tag);
    if (html[at - 1] !== '>') break;
    const name = found[2]!.toLowerCase();
    const opens = found[1] === '';
    if (hidden !== null) {
      if (name === hidden.name) hidden.depth += opens ? 1 : -1;
      if (hidden.depth === 0) hidden = null;
      continue;
    }
    if (opens && UNREAD.has(name)) {
      const close = new RegExp(`</${name}`, 'gi');
      close.lastIndex = at;
      at = close.exec(html)?.index ?? html.length;
      continue;
    }
    const attributes = opens ? html.slice(tag + found[0].length, at - 1) : '';
    if (opens && !VOID.has(name) && HIDDEN.test(attributes)) hidden = { name, depth: 1 };
    else if (name === 'br') endLine(here());
    else if (BLOCKS.has(name)) endBlock(here());
    else if (TABLE_TAGS.has(name)) tableTag(tables, here, name, opens, attributes);
  }
  for (const { cell } of tables.open) if (cell) endBlock(cell.flow);
  endBlock(page);
  return page;
}

const NAME = /^<(\/?)([a-z][a-z\d]*)/i;
const TABLE_TAGS: ReadonlySet<string> = new Set(['table', 'caption', 'thead', 'tbody', 'tfoot', 'tr', 'td', 'th']);

/** Where a tag is over: a value in quotes may hold its sign. */
function tagEnd(html: string, from: number): number {
  let quote = 0;
  for (let at = from + 1; at < html.length; at++) {
    const code = html.charCodeAt(at);
    if (quote !== 0) quote = code === quote ? 0 : quote;
    else if (code === 0x3e) return at + 1;
    else if ((code === 0x22 || code === 0x27) && /[=\s]/.test(html.charAt(at - 1))) quote = code;
  }
  return html.length;
}

/** The tables that a place lies in, and how many more that are not read. */
type OpenTables = { readonly open: Table[]; deeper: number };

function tableTag(tables: OpenTables, here: () => Flow, name: string, opens: boolean, attributes: string): void {
  const { open } = tables;
  const isDeeper = tables.deeper > 0 || (open.length >= MOST_NESTED && name === 'table' && opens);
  if (isDeeper) {
    if (name === 'table') tables.deeper += opens ? 1 : -1;
    endBlock(here());
    return;
  }
  if (name === 'table' && opens) {
    const around = here();
    endBlock(around);
    const table: Table = { rows: [], cell: null };
    around.lines.push(table);
    open.push(table);
    return;
  }
  const table = open.at(-1);
  if (table === undefined) return;
  // Whatever begins or ends here, the cell before it is over.
  if (table.cell) endBlock(table.cell.flow);
  table.cell = null;
  if (name === 'table') open.pop();
  if (!opens || name === 'table') return;
  const isCell = name === 'td' || name === 'th' || name === 'caption';
  if (name === 'tr' || name === 'caption' || (isCell && table.rows.length === 0)) table.rows.push([]);
  if (!isCell) return;
  const cell = {
    flow: { lines: [], line: '', isSpaced: false },
    across: spanOf(attributes, 'col', 1000),
    down: spanOf(attributes, 'row', 65_534),
  };
  table.rows.at(-1)!.push(cell);
  table.cell = cell;
}

function spanOf(attributes: string, axis: 'col' | 'row', most: number): number {
  const found = new RegExp(`\\s${axis}span\\s*=\\s*["']?\\s*(\\d+)`, 'i').exec(attributes);
  return Math.min(most, Math.max(1, Number(found?.[1] ?? 1)));
}

// ---- Text ---------------------------------------------------------------------------------------------------------------------

/** The names of the letters from 160 on, in their order, and of signs that stand further on. */
const LETTERS =
  'nbsp iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 acute micro para middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave Aacute Acirc Atilde Auml Aring AElig Ccedil Egrave Eacute Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times Oslash Ugrave Uacute Ucirc Uuml Yacute THORN szlig agrave aacute acirc atilde auml aring aelig ccedil egrave eacute ecirc euml igrave iacute icirc iuml eth ntilde ograve oacute ocirc otilde ouml divide oslash ugrave uacute ucirc uuml yacute thorn yuml';
const NAMED: ReadonlyMap<string, string> = new Map([
  ...LETTERS.split(' ').map((name, at) => [name, String.fromCharCode(160 + at)] as const),
  ...Object.entries({ euro: '€', ndash: '–', mdash: '—', minus: '−', hellip: '…', bull: '•', trade: '™' }),
  ...Object.entries({ lsquo: '‘', rsquo: '’', sbquo: '‚', ldquo: '“', rdquo: '”', bdquo: '„' }),
  ...Object.entries({ ensp: '\u2002', emsp: '\u2003', thinsp: '\u2009' }),
]);

const decoded = (text: string): string =>
  text.includes('&')
    ? decodeEntities(text.replace(/&([a-z]+\d*);/gi, (written, name) => NAMED.get(name) ?? written))
    : text;

/** White space in a page is one space, and none where a line begins. */
function write(flow: Flow, markup: string): void {
  const text = markup.replace(/[ \t\r\n\f]+/g, ' ');
  const begins = flow.line === '' || flow.isSpaced;
  const added = decoded(begins && text.startsWith(' ') ? text.slice(1) : text);
  if (added === '') return;
  flow.line += added;
  flow.isSpaced = added.endsWith(' ');
}

function endLine(flow: Flow): void {
  flow.lines.push(flow.line.replaceAll('\u00a0', ' ').trimEnd());
  flow.line = '';
}

function endBlock(flow: Flow): void {
  if (flow.line !== '') endLine(flow);
}

// ---- The cells ------------------------------------------------------------------------------------------------------------------

/** Rows as they stand one under the other, a line beside the tables in a cell of its own; null for too many cells. */
function rowsOf(page: Flow): Rows | null {
  const rows: string[][] = [];
  let cells = 0;
  const add = ({ lines }: Flow): boolean =>
    lines.every(line => {
      if (typeof line !== 'string') return isLayout(line) ? line.rows.flat().every(({ flow }) => add(flow)) : put(line);
      if (line.trim() !== '') rows.push([line]);
      return true;
    });
  const put = (table: Table): boolean => {
    /** By column, the row from which on no cell above reaches into it. */
    const free: number[] = [];
    for (const [at, line] of table.rows.entries()) {
      const row: string[] = [];
      let col = 0;
      for (const { flow, across, down } of line) {
        while ((free[col] ?? 0) > at) col++;
        // What a last cell reaches over is no cell: pages have headings across more columns than there are.
        while (row.length < col) row.push('');
        row.push(wordsOf(flow));
        free.length = Math.max(free.length, col + across);
        free.fill(at + down, col, col + across);
        col += across;
        if (cells + col > MOST_CELLS) return false;
      }
      cells += col;
      // A row without cells has no height.
      if (row.length > 0) rows.push(row);
    }
    return true;
  };
  return add(page) ? rows : null;
}

const isFilled = ({ lines }: Flow): boolean => lines.some(line => typeof line !== 'string' || line.trim() !== '');

/** A page may be laid out by tables: such a one holds others, and nothing stands beside them. */
const isLayout = ({ rows }: Table): boolean =>
  rows.some(row => row.some(({ flow }) => flow.lines.some(line => typeof line !== 'string'))) &&
  rows.every(row => row.filter(({ flow }) => isFilled(flow)).length <= 1);

/** A cell's text with its line breaks; a table inside it has a line for each row. */
function wordsOf({ lines }: Flow): string {
  const all = lines.flatMap(line =>
    typeof line === 'string' ? line : line.rows.map(row => row.map(({ flow }) => wordsOf(flow)).join(' ')),
  );
  return all.join('\n').trim();
}
