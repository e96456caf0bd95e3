/**
 * A workbook written out from a plain description, with the markup that Excel leaves on a computer whose screen is scaled
 * to 150%. It knows the file format alone and nothing of the program that reads these files: a reader and a writer that
 * shared their code would only prove each other.
 */
import { archive } from './archive.ts';
import { type Drawn, drawingMarkup } from './drawn.ts';
import { type Macros, macroProject } from './macros.ts';
import { type Protection, prefixed, sheetProtection, workbookProtection } from './protection.ts';

export type Look = {
  /** A built-in format's number, or a code of the workbook's own. */
  readonly format?: number | string;
  readonly bold?: boolean;
  /** "RRGGBB". */
  readonly colour?: string;
  readonly fill?: string;
  readonly underlined?: boolean;
  readonly centred?: boolean;
};

export type Value = string | number | boolean;

export type Cell = {
  readonly value?: Value;
  /** Without its "="; `value` is its stored answer. */
  readonly formula?: string;
  /** The cells a formula spills over, or those a run of formulas kept as one takes in; the first cell names them. */
  readonly spills?: string;
  readonly run?: { readonly id: number; readonly over?: string };
  readonly look?: Look;
  /** What Excel shows, where that is not the value as it stands. */
  readonly shown?: string;
};

export type Sheet = {
  readonly name: string;
  readonly state?: 'hidden' | 'veryHidden';
  readonly cells: { readonly [ref: string]: Cell | Value };
  /** Columns with a width in characters, hidden, or with a look of their own. */
  readonly columns?: { readonly [letter: string]: { width?: number; hidden?: boolean; look?: Look } };
  readonly hiddenRows?: readonly number[];
  readonly joined?: readonly string[];
  /** The cell in the window's corner as the sheet was saved. */
  readonly scrolledTo?: string;
  readonly tables?: readonly Table[];
  /** The rows and columns that stay in place. */
  readonly pinned?: { readonly rows: number; readonly columns: number };
  readonly locked?: Protection;
  /** Its elements are written under a prefix. */
  readonly prefixed?: true;
  readonly links?: { readonly [ref: string]: string };
  readonly notes?: { readonly [ref: string]: string };
  /** Markup of colour rules and of entry rules, as it stands in the sheet. */
  readonly rules?: string;
  readonly entryRules?: string;
  /** Markup of what programs since 2010 add to a sheet. */
  readonly extensions?: string;
  readonly chart?: Chart;
  /** Pictures and charts lying on it. */
  readonly things?: readonly Drawn[];
  readonly paper?: Paper;
};

/** What a sheet's part says of its paper and of how it is shown. */
export type Paper = {
  /** In points, for every row. */
  readonly rowHeight?: number;
  /** Attributes of its view. */
  readonly view?: string;
  readonly fitted?: true;
  /** Markup before and after its margins. */
  readonly options?: string;
  readonly page?: string;
};

/** A table with its headings in the first row of its cells. */
export type Table = {
  readonly name: string;
  readonly ref: string;
  readonly headings: readonly string[];
  readonly style: string;
};

/** A chart over values of one sheet. */
export type Chart = {
  readonly name: string;
  readonly kind: 'surface' | 'columns';
  readonly values: readonly string[];
};

export type Workbook = {
  /** A sheet with `chartAlone` is a chart sheet, its chart alone on it. */
  readonly sheets: readonly (Sheet & { readonly chartAlone?: boolean })[];
  readonly template?: boolean;
  /** The sheet in front, counted from 0. */
  readonly front?: number;
  /** The colours of Excel since 2023. */
  readonly newColours?: true;
  /** The lock on its tabs. */
  readonly locked?: Protection;
  /** Its `definedName` elements. */
  readonly names?: string;
  readonly prefixed?: true;
  /** The typeface of its cells; Calibri where it names none. */
  readonly typeface?: string;
  /** The modules of the workbook and of its sheets are named as they are. */
  readonly macros?: Macros;
};

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006';
const TYPE = 'application/vnd.openxmlformats-officedocument';
const DECLARED = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n';

const escaped = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;');

export const columnNumber = (letters: string): number =>
  [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);

export function placeOf(ref: string): { readonly row: number; readonly column: number } {
  const [, letters, row] = /^([A-Z]+)(\d+)$/.exec(ref)!;
  return { row: Number(row), column: columnNumber(letters!) };
}

export const cellOf = (cell: Cell | Value): Cell => (typeof cell === 'object' ? cell : { value: cell });

/** What Excel shows of a cell in a column wide enough. */
export const shownOf = (given: Cell | Value): string => {
  const { value = '', shown } = cellOf(given);
  return shown ?? (typeof value === 'boolean' ? String(value).toUpperCase() : String(value));
};

/** Each text once, by its place in the list. */
class Kept {
  readonly texts: string[];
  readonly #places = new Map<string, number>();
  constructor(first: readonly string[] = []) {
    this.texts = [];
    for (const text of first) this.place(text);
  }
  place(text: string): number {
    let at = this.#places.get(text);
    if (at === undefined) {
      at = this.texts.push(text) - 1;
      this.#places.set(text, at);
    }
    return at;
  }
}

const CALIBRI = '<sz val="11"/><color theme="1"/><name val="Calibri"/><family val="2"/><scheme val="minor"/>';
const xf = (format: number, font: number, fill: number, centred: boolean): string => {
  const applied = [format && ' applyNumberFormat="1"', font && ' applyFont="1"', fill && ' applyFill="1"'];
  const open = `<xf numFmtId="${format}" fontId="${font}" fillId="${fill}" borderId="0" xfId="0"${applied.filter(Boolean).join('')}`;
  return centred ? `${open} applyAlignment="1"><alignment horizontal="center"/></xf>` : `${open}/>`;
};

/** The looks of a workbook, each made on its first use. */
class Styles {
  readonly #formats = new Kept();
  readonly #fonts = new Kept([`<font>${CALIBRI}</font>`]);
  readonly #fills = new Kept(['none', 'gray125'].map(kind => `<fill><patternFill patternType="${kind}"/></fill>`));
  readonly #looks = new Kept([xf(0, 0, 0, false)]);

  of({ format = 0, bold, underlined, colour, fill, centred = false }: Look = {}): number {
    const id = typeof format === 'number' ? format : 164 + this.#formats.place(format);
    const ink = colour === undefined ? CALIBRI : CALIBRI.replace('theme="1"', `rgb="FF${colour}"`);
    const font = this.#fonts.place(`<font>${bold ? '<b/>' : ''}${underlined ? '<u/>' : ''}${ink}</font>`);
    const solid = `<fill><patternFill patternType="solid"><fgColor rgb="FF${fill}"/><bgColor indexed="64"/></patternFill></fill>`;
    return this.#looks.place(xf(id, font, fill === undefined ? 0 : this.#fills.place(solid), centred));
  }

  markup(): string {
    const list = (name: string, { texts }: Kept): string =>
      texts.length === 0 ? '' : `<${name} count="${texts.length}">${texts.join('')}</${name}>`;
    const formats = new Kept(
      this.#formats.texts.map((code, at) => `<numFmt numFmtId="${164 + at}" formatCode="${escaped(code)}"/>`),
    );
    return `${DECLARED}<styleSheet xmlns="${MAIN}">${list('numFmts', formats)}${list('fonts', this.#fonts)}${list('fills', this.#fills)}<borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders><cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>${list('cellXfs', this.#looks)}<cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles><dxfs count="2"><dxf><font><color rgb="FF9C0006"/></font><fill><patternFill><bgColor rgb="FFFFC7CE"/></patternFill></fill></dxf><dxf><font><b/><i val="0"/><color rgb="FF006100"/></font><fill><patternFill><bgColor rgb="FFC6EFCE"/></patternFill></fill></dxf></dxfs><tableStyles count="0" defaultTableStyle="TableStyleMedium2" defaultPivotStyle="PivotStyleLight16"/></styleSheet>`;
  }
}

/** The parts of one package, with what each relates to and what kind each is. */
class Parts {
  readonly #texts = new Map<string, string>();
  readonly #images = new Map<string, Uint8Array>();
  readonly #types: string[] = [];
  readonly #relations = new Map<string, string[]>();

  add(name: string, type: string, markup: string): void {
    this.#texts.set(name, DECLARED + markup);
    this.#types.push(`<Override PartName="/${name}" ContentType="${type}"/>`);
  }
  plain(name: string, markup: string): void {
    this.#texts.set(name, markup);
  }
  bytes(name: string, type: string, bytes: Uint8Array): void {
    this.#images.set(name, bytes);
    this.#types.push(`<Override PartName="/${name}" ContentType="${type}"/>`);
  }
  image(name: string, bytes: Uint8Array): void {
    this.#images.set(name, bytes);
  }
  /** `from` is "" for the package itself. Answers the relation's id. */
  relate(from: string, type: string, target: string, outside = false): string {
    const list = this.#relations.get(from) ?? [];
    const id = `rId${list.length + 1}`;
    const full = type.startsWith('http') ? type : `${OFFICE}/${type}`;
    const mode = outside ? ' TargetMode="External"' : '';
    list.push(`<Relationship Id="${id}" Type="${full}" Target="${escaped(target)}"${mode}/>`);
    this.#relations.set(from, list);
    return id;
  }
  packed(): Uint8Array {
    const defaults = [
      ['rels', 'application/vnd.openxmlformats-package.relationships+xml'],
      ['xml', 'application/xml'],
      ['vml', `${TYPE}.vmlDrawing`],
      ...([...this.#images.keys()].some(name => name.endsWith('.png')) ? [['png', 'image/png']] : []),
    ].map(([extension, type]) => `<Default Extension="${extension}" ContentType="${type}"/>`);
    const types = `${DECLARED}<Types xmlns="${PACKAGE}/content-types">${defaults.join('')}${this.#types.join('')}</Types>`;
    const all = new Map([['[Content_Types].xml', types]]);
    for (const [from, list] of this.#relations) {
      const name = from === '' ? '_rels/.rels' : from.replace(/([^/]+)$/, '_rels/$1.rels');
      all.set(name, `${DECLARED}<Relationships xmlns="${PACKAGE}/relationships">${list.join('')}</Relationships>`);
    }
    for (const [name, text] of this.#texts) all.set(name, text);
    return archive(
      new Map([...Array.from(all, ([name, text]) => [name, Buffer.from(text, 'utf8')] as const), ...this.#images]),
    );
  }
}

export function workbookBytes({ sheets, template = false, front = 0, ...rest }: Workbook): Uint8Array {
  const parts = new Parts();
  const styles = new Styles();
  const strings = new Kept();
  let uses = 0;
  const text = (value: string): number => {
    uses++;
    return strings.place(value);
  };
  const inTypeface = (markup: string): string => markup.replaceAll('"Calibri"', `"${rest.typeface ?? 'Calibri'}"`);
  const book = 'xl/workbook.xml';
  parts.relate('', 'officeDocument', book);
  parts.relate('', `${PACKAGE}/relationships/metadata/core-properties`, 'docProps/core.xml');
  parts.relate('', 'extended-properties', 'docProps/app.xml');

  const listed = sheets.map((sheet, at) => {
    const folder = sheet.chartAlone ? 'chartsheets' : 'worksheets';
    const part = `xl/${folder}/sheet${at + 1}.xml`;
    const id = parts.relate(book, sheet.chartAlone ? 'chartsheet' : 'worksheet', `${folder}/sheet${at + 1}.xml`);
    if (sheet.chartAlone) chartSheet(parts, part, sheet, at + 1);
    else {
      const own = rest.macros?.modules.filter(({ base }) => base === 'sheet')[at]?.name;
      const made = worksheet(parts, part, sheet, { at: at + 1, isInFront: at === front }, styles, text);
      const markup = own === undefined ? made : made.replace('>', `><sheetPr codeName="${own}"/>`);
      parts.add(part, `${TYPE}.spreadsheetml.worksheet+xml`, sheet.prefixed ? prefixed(markup) : markup);
    }
    const state = sheet.state === undefined ? '' : ` state="${sheet.state}"`;
    return `<sheet name="${escaped(sheet.name)}" sheetId="${at + 1}"${state} r:id="${id}"/>`;
  });
  const named = template ? 'template' : 'sheet';
  const kind =
    rest.macros === undefined
      ? `${TYPE}.spreadsheetml.${named}.main+xml`
      : `application/vnd.ms-excel.${named}.macroEnabled.main+xml`;
  const module = rest.macros?.modules.find(({ base }) => base === 'workbook')?.name;
  const own = module === undefined ? '' : ` codeName="${module}"`;
  const lock = rest.locked === undefined ? '' : workbookProtection(rest.locked);
  const markup = `<workbook xmlns="${MAIN}" xmlns:r="${OFFICE}"><fileVersion appName="xl" lastEdited="7" lowestEdited="7" rupBuild="29127"/><workbookPr${own} defaultThemeVersion="166925"/>${lock}<bookViews><workbookView xWindow="0" yWindow="0" windowWidth="28800" windowHeight="15000"${front > 0 ? ` activeTab="${front}"` : ''}/></bookViews><sheets>${listed.join('')}</sheets>${rest.names === undefined ? '' : `<definedNames>${rest.names}</definedNames>`}<calcPr calcId="191029"/></workbook>`;
  parts.add(book, kind, rest.prefixed ? prefixed(markup) : markup);
  parts.relate(book, 'theme', 'theme/theme1.xml');
  const colours = theme(rest.newColours ? NEW_COLOURS : COLOURS);
  parts.add('xl/theme/theme1.xml', `${TYPE}.theme+xml`, inTypeface(colours));
  parts.relate(book, 'styles', 'styles.xml');
  if (rest.macros !== undefined) {
    parts.relate(book, 'http://schemas.microsoft.com/office/2006/relationships/vbaProject', 'vbaProject.bin');
    parts.bytes('xl/vbaProject.bin', 'application/vnd.ms-office.vbaProject', macroProject(rest.macros));
  }
  parts.add('xl/styles.xml', `${TYPE}.spreadsheetml.styles+xml`, inTypeface(styles.markup().slice(DECLARED.length)));
  if (strings.texts.length > 0) {
    const items = strings.texts.map(
      item => `<si><t${/^\s|\s$/.test(item) ? ' xml:space="preserve"' : ''}>${escaped(item)}</t></si>`,
    );
    parts.relate(book, 'sharedStrings', 'sharedStrings.xml');
    parts.add(
      'xl/sharedStrings.xml',
      `${TYPE}.spreadsheetml.sharedStrings+xml`,
      `<sst xmlns="${MAIN}" count="${uses}" uniqueCount="${items.length}">${items.join('')}</sst>`,
    );
  }
  if (sheets.some(({ cells }) => Object.values(cells).some(cell => cellOf(cell).spills !== undefined))) {
    parts.relate(book, 'sheetMetadata', 'metadata.xml');
    parts.add('xl/metadata.xml', `${TYPE}.spreadsheetml.sheetMetadata+xml`, SPILLS);
  }
  parts.add(
    'docProps/core.xml',
    'application/vnd.openxmlformats-package.core-properties+xml',
    `<cp:coreProperties xmlns:cp="${PACKAGE}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:dcterms="http://purl.org/dc/terms/" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"><dc:creator>Calvora</dc:creator><cp:lastModifiedBy>Ada Lovelace</cp:lastModifiedBy><dcterms:created xsi:type="dcterms:W3CDTF">2026-01-05T09:00:00Z</dcterms:created><dcterms:modified xsi:type="dcterms:W3CDTF">2026-02-03T16:30:00Z</dcterms:modified></cp:coreProperties>`,
  );
  parts.add(
    'docProps/app.xml',
    `${TYPE}.extended-properties+xml`,
    `<Properties xmlns="http://schemas.openxmlformats.org/officeDocument/2006/extended-properties"><Application>Microsoft Excel</Application><AppVersion>16.0300</AppVersion></Properties>`,
  );
  return parts.packed();
}

// ---- A sheet ---------------------------------------------------------------------------------------------------------------

function worksheet(
  parts: Parts,
  part: string,
  sheet: Sheet,
  { at, isInFront }: { readonly at: number; readonly isInFront: boolean },
  styles: Styles,
  text: (value: string) => number,
): string {
  const { cells, columns = {}, hiddenRows = [], joined = [], pinned, paper = {} } = sheet;
  const rows = new Map<number, [column: number, markup: string][]>(hiddenRows.map(row => [row, []]));
  for (const [ref, given] of Object.entries(cells)) {
    const { row, column } = placeOf(ref);
    const cell = cellOf(given);
    const look = cell.look ?? columns[ref.replace(/\d+/, '')]?.look;
    const line = rows.get(row) ?? [];
    line.push([column, cellMarkup(ref, cell, styles.of(look), text)]);
    rows.set(row, line);
  }
  const lines = [...rows].sort(([a], [b]) => a - b);
  const data = lines.map(([row, line]) => {
    const each = line.sort(([a], [b]) => a - b).map(([, markup]) => markup);
    return `<row r="${row}"${hiddenRows.includes(row) ? ' hidden="1"' : ''}>${each.join('')}</row>`;
  });
  const widths = Object.entries(columns).map(([letters, { width, hidden, look }]) => {
    const column = columnNumber(letters);
    const style = look === undefined ? '' : ` style="${styles.of(look)}"`;
    const own = width === undefined ? '' : ' customWidth="1"';
    return `<col min="${column}" max="${column}" width="${hidden ? 0 : (width ?? DEFAULT_WIDTH)}"${style}${hidden ? ' hidden="1"' : ''}${own}/>`;
  });
  const links = Object.entries(sheet.links ?? {}).map(
    ([ref, address]) => `<hyperlink ref="${ref}" r:id="${parts.relate(part, 'hyperlink', address, true)}"/>`,
  );
  const view = pinned === undefined ? '' : pane(pinned);
  const corner = sheet.scrolledTo === undefined ? '' : ` topLeftCell="${sheet.scrolledTo}"`;
  const listed = (sheet.tables ?? []).map(
    (table, n) => `<tablePart r:id="${tablePart(parts, part, table, 10 * at + n)}"/>`,
  );
  const merges = joined.map(area => `<mergeCell ref="${area}"/>`).join('');
  return [
    `<worksheet xmlns="${MAIN}" xmlns:r="${OFFICE}">`,
    paper.fitted && '<sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>',
    `<sheetViews><sheetView${isInFront ? ' tabSelected="1"' : ''}${paper.view ?? ''} workbookViewId="0"${corner}>${view}</sheetView></sheetViews>`,
    `<sheetFormatPr defaultRowHeight="${paper.rowHeight ?? 14.5}"/>`,
    widths.length > 0 && `<cols>${widths.join('')}</cols>`,
    `<sheetData>${data.join('')}</sheetData>`,
    sheet.locked && sheetProtection(sheet.locked),
    merges && `<mergeCells count="${joined.length}">${merges}</mergeCells>`,
    sheet.rules,
    sheet.entryRules,
    links.length > 0 && `<hyperlinks>${links.join('')}</hyperlinks>`,
    paper.options,
    '<pageMargins left="0.7" right="0.7" top="0.75" bottom="0.75" header="0.3" footer="0.3"/>',
    paper.page,
    sheet.chart && `<drawing r:id="${drawing(parts, part, sheet.chart, at, false)}"/>`,
    sheet.things && `<drawing r:id="${drawnThings(parts, part, sheet.things, at)}"/>`,
    sheet.notes && `<legacyDrawing r:id="${notes(parts, part, sheet.notes, at)}"/>`,
    listed.length > 0 && `<tableParts count="${listed.length}">${listed.join('')}</tableParts>`,
    sheet.extensions && `<extLst>${sheet.extensions}</extLst>`,
    '</worksheet>',
  ]
    .filter(Boolean)
    .join('');
}

/** 64 pixels at 96 dots an inch, on a screen of 144: 96 pixels of digits 11 pixels wide. */
const DEFAULT_WIDTH = 8.7265625;

function cellMarkup(ref: string, cell: Cell, style: number, text: (value: string) => number): string {
  const { value, formula, spills, run } = cell;
  const open = `<c r="${ref}"${style > 0 ? ` s="${style}"` : ''}`;
  const counted = formula === undefined && run === undefined ? '' : formulaMarkup(ref, formula ?? '', spills, run);
  const array = spills === undefined ? '' : ' cm="1"';
  if (value === undefined) return counted === '' ? `${open}/>` : `${open}${array}>${counted}</c>`;
  if (typeof value === 'number') return `${open}${array}>${counted}<v>${value}</v></c>`;
  if (typeof value === 'boolean') return `${open} t="b"${array}>${counted}<v>${value ? 1 : 0}</v></c>`;
  if (value.startsWith('#')) return `${open} t="e"${array}>${counted}<v>${value}</v></c>`;
  if (counted !== '') return `${open} t="str"${array}>${counted}<v>${escaped(value)}</v></c>`;
  return `${open} t="s"><v>${text(value)}</v></c>`;
}

function formulaMarkup(ref: string, formula: string, spills: string | undefined, run: Cell['run']): string {
  if (spills !== undefined) return `<f t="array" ref="${spills}">${escaped(formula)}</f>`;
  if (run === undefined) return `<f>${escaped(formula)}</f>`;
  if (run.over === undefined) return `<f t="shared" si="${run.id}"/>`;
  if (!run.over.startsWith(`${ref}:`)) throw new Error(`corpus-maker: the run at ${ref} does not begin there`);
  return `<f t="shared" ref="${run.over}" si="${run.id}">${escaped(formula)}</f>`;
}

function pane({ rows, columns }: { readonly rows: number; readonly columns: number }): string {
  const first = `${String.fromCharCode(65 + columns)}${rows + 1}`;
  const corner = rows > 0 && columns > 0 ? 'bottomRight' : rows > 0 ? 'bottomLeft' : 'topRight';
  const split = `${columns > 0 ? ` xSplit="${columns}"` : ''}${rows > 0 ? ` ySplit="${rows}"` : ''}`;
  return `<pane${split} topLeftCell="${first}" activePane="${corner}" state="frozen"/><selection pane="${corner}" activeCell="${first}" sqref="${first}"/>`;
}

/** Answers the sheet's relation to the table. */
function tablePart(parts: Parts, sheet: string, { name, ref, headings, style }: Table, id: number): string {
  const columns = headings.map((heading, at) => `<tableColumn id="${at + 1}" name="${escaped(heading)}"/>`);
  parts.add(
    `xl/tables/table${id}.xml`,
    `${TYPE}.spreadsheetml.table+xml`,
    `<table xmlns="${MAIN}" id="${id}" name="${name}" displayName="${name}" ref="${ref}" totalsRowShown="0"><autoFilter ref="${ref}"/><tableColumns count="${columns.length}">${columns.join('')}</tableColumns><tableStyleInfo name="${style}" showFirstColumn="0" showLastColumn="0" showRowStripes="1" showColumnStripes="0"/></table>`,
  );
  return parts.relate(sheet, 'table', `../tables/table${id}.xml`);
}

function notes(parts: Parts, part: string, list: NonNullable<Sheet['notes']>, at: number): string {
  const each = Object.entries(list);
  const comments = each.map(
    ([ref, words]) => `<comment ref="${ref}" authorId="0"><text><r><t>${escaped(words)}</t></r></text></comment>`,
  );
  parts.relate(part, 'comments', `../comments${at}.xml`);
  parts.add(
    `xl/comments${at}.xml`,
    `${TYPE}.spreadsheetml.comments+xml`,
    `<comments xmlns="${MAIN}"><authors><author>Ada</author></authors><commentList>${comments.join('')}</commentList></comments>`,
  );
  const shapes = each.map(([ref], n) => {
    const { row, column } = placeOf(ref);
    return `<v:shape id="_x0000_s${at * 1024 + n + 1}" type="#_x0000_t202" style='position:absolute;margin-left:60pt;margin-top:2pt;width:108pt;height:60pt;z-index:${n + 1};visibility:hidden' fillcolor="#ffffe1" o:insetmode="auto"><v:fill color2="#ffffe1"/><v:shadow on="t" color="black" obscured="t"/><v:path o:connecttype="none"/><v:textbox style='mso-direction-alt:auto'><div style='text-align:left'></div></v:textbox><x:ClientData ObjectType="Note"><x:MoveWithCells/><x:SizeWithCells/><x:Anchor>${column}, 15, ${row - 1}, 2, ${column + 2}, 31, ${row + 3}, 1</x:Anchor><x:AutoFill>False</x:AutoFill><x:Row>${row - 1}</x:Row><x:Column>${column - 1}</x:Column></x:ClientData></v:shape>`;
  });
  parts.plain(
    `xl/drawings/vmlDrawing${at}.vml`,
    `<xml xmlns:v="urn:schemas-microsoft-com:vml" xmlns:o="urn:schemas-microsoft-com:office:office" xmlns:x="urn:schemas-microsoft-com:office:excel"><o:shapelayout v:ext="edit"><o:idmap v:ext="edit" data="${at}"/></o:shapelayout><v:shapetype id="_x0000_t202" coordsize="21600,21600" o:spt="202" path="m,l,21600r21600,l21600,xe"><v:stroke joinstyle="miter"/><v:path gradientshapeok="t" o:connecttype="rect"/></v:shapetype>${shapes.join('')}</xml>`,
  );
  return parts.relate(part, 'vmlDrawing', `../drawings/vmlDrawing${at}.vml`);
}

/** Answers the relation of the sheet to the drawing that holds them. */
function drawnThings(parts: Parts, part: string, things: readonly Drawn[], at: number): string {
  const own = `xl/drawings/drawing${at}.xml`;
  const ids = things.map((thing, n) => {
    const number = at * 100 + n;
    if ('image' in thing) {
      parts.image(`xl/media/image${number}.png`, thing.image);
      return parts.relate(own, 'image', `../media/image${number}.png`);
    }
    parts.add(`xl/charts/chart${number}.xml`, `${TYPE}.drawingml.chart+xml`, thing.chart);
    return parts.relate(own, 'chart', `../charts/chart${number}.xml`);
  });
  parts.add(own, `${TYPE}.drawing+xml`, drawingMarkup(things, ids));
  return parts.relate(part, 'drawing', `../drawings/drawing${at}.xml`);
}

// ---- Charts ----------------------------------------------------------------------------------------------------------------

function chartSheet(parts: Parts, part: string, { chart }: Sheet, at: number): void {
  const id = drawing(parts, part, chart!, at, true);
  parts.add(
    part,
    `${TYPE}.spreadsheetml.chartsheet+xml`,
    `<chartsheet xmlns="${MAIN}" xmlns:r="${OFFICE}"><sheetViews><sheetView workbookViewId="0" zoomToFit="1"/></sheetViews><pageMargins left="0.7" right="0.7" top="0.75" bottom="0.75" header="0.3" footer="0.3"/><drawing r:id="${id}"/></chartsheet>`,
  );
}

/** Answers the relation of the sheet to the drawing that holds the chart. */
function drawing(parts: Parts, part: string, { name, kind, values }: Chart, at: number, alone: boolean): string {
  const own = `xl/drawings/drawing${at}.xml`;
  const chart = parts.relate(own, 'chart', `../charts/chart${at}.xml`);
  const frame = `<xdr:graphicFrame macro=""><xdr:nvGraphicFramePr><xdr:cNvPr id="2" name="${name}"/><xdr:cNvGraphicFramePr/></xdr:nvGraphicFramePr><xdr:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></xdr:xfrm><a:graphic><a:graphicData uri="${DRAWING}/chart"><c:chart xmlns:c="${DRAWING}/chart" r:id="${chart}"/></a:graphicData></a:graphic></xdr:graphicFrame><xdr:clientData/>`;
  const corner = (tag: string, column: number, row: number): string =>
    `<xdr:${tag}><xdr:col>${column}</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>${row}</xdr:row><xdr:rowOff>0</xdr:rowOff></xdr:${tag}>`;
  const anchored = alone
    ? `<xdr:absoluteAnchor><xdr:pos x="0" y="0"/><xdr:ext cx="9290000" cy="6060000"/>${frame}</xdr:absoluteAnchor>`
    : `<xdr:twoCellAnchor>${corner('from', 5, 4)}${corner('to', 11, 16)}${frame}</xdr:twoCellAnchor>`;
  parts.add(
    own,
    `${TYPE}.drawing+xml`,
    `<xdr:wsDr xmlns:xdr="${DRAWING}/spreadsheetDrawing" xmlns:a="${DRAWING}/main" xmlns:r="${OFFICE}">${anchored}</xdr:wsDr>`,
  );
  const series = values.map((area, n) => {
    return `<c:ser><c:idx val="${n}"/><c:order val="${n}"/><c:val><c:numRef><c:f>${escaped(area)}</c:f></c:numRef></c:val></c:ser>`;
  });
  const axis = (tag: string, id: number, place: string, cross: number): string =>
    `<c:${tag}><c:axId val="${id}"/><c:scaling><c:orientation val="minMax"/></c:scaling><c:delete val="0"/><c:axPos val="${place}"/><c:crossAx val="${cross}"/></c:${tag}>`;
  const plots = {
    columns: `<c:barChart><c:barDir val="col"/><c:grouping val="clustered"/>${series.join('')}<c:axId val="1"/><c:axId val="2"/></c:barChart>${axis('catAx', 1, 'b', 2)}${axis('valAx', 2, 'l', 1)}`,
    surface: `<c:surface3DChart>${series.join('')}<c:axId val="1"/><c:axId val="2"/><c:axId val="3"/></c:surface3DChart>${axis('catAx', 1, 'b', 2)}${axis('valAx', 2, 'l', 1)}${axis('serAx', 3, 'b', 1)}`,
  };
  parts.add(
    `xl/charts/chart${at}.xml`,
    `${TYPE}.drawingml.chart+xml`,
    `<c:chartSpace xmlns:c="${DRAWING}/chart" xmlns:a="${DRAWING}/main" xmlns:r="${OFFICE}"><c:chart><c:autoTitleDeleted val="1"/><c:plotArea><c:layout/>${plots[kind]}</c:plotArea><c:plotVisOnly val="1"/></c:chart></c:chartSpace>`,
  );
  return parts.relate(part, 'drawing', `../drawings/drawing${at}.xml`);
}

// ---- Parts that are always the same ------------------------------------------------------------------------------------------

/** What marks a formula as one that spills. */
const SPILLS = `<metadata xmlns="${MAIN}" xmlns:xda="http://schemas.microsoft.com/office/spreadsheetml/2017/dynamicarray"><metadataTypes count="1"><metadataType name="XLDAPR" minSupportedVersion="120000" copy="1" pasteAll="1" pasteValues="1" merge="1" splitFirst="1" rowColShift="1" clearFormats="1" clearComments="1" assign="1" coerce="1" cellMeta="1"/></metadataTypes><futureMetadata name="XLDAPR" count="1"><bk><extLst><ext uri="{bdbb8cdc-fa1e-496e-a857-3c3f30c029c3}"><xda:dynamicArrayProperties fDynamic="1" fCollapsed="0"/></ext></extLst></bk></futureMetadata><cellMetadata count="1"><bk><rc t="1" v="0"/></bk></cellMetadata></metadata>`;

const THEMED = 'dk1 lt1 dk2 lt2 accent1 accent2 accent3 accent4 accent5 accent6 hlink folHlink'.split(' ');
const COLOURS = '000000 FFFFFF 44546A E7E6E6 4472C4 ED7D31 A5A5A5 FFC000 5B9BD5 70AD47 0563C1 954F72';
const NEW_COLOURS = '000000 FFFFFF 0E2841 E8E8E8 156082 E97132 196B24 0F9ED5 A02B93 4EA72E 467886 96607D';

function theme(list: string): string {
  const colours = list.split(' ').map((rgb, at) => `<a:${THEMED[at]}><a:srgbClr val="${rgb}"/></a:${THEMED[at]}>`);
  const font = (tag: string, face: string): string =>
    `<a:${tag}><a:latin typeface="${face}"/><a:ea typeface=""/><a:cs typeface=""/></a:${tag}>`;
  const solid = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>';
  const line = (width: number): string => `<a:ln w="${width}">${solid}</a:ln>`;
  const effect = '<a:effectStyle><a:effectLst/></a:effectStyle>';
  return `<a:theme xmlns:a="${DRAWING}/main" name="Office Theme"><a:themeElements><a:clrScheme name="Office">${colours.join('')}</a:clrScheme><a:fontScheme name="Office">${font('majorFont', 'Calibri Light')}${font('minorFont', 'Calibri')}</a:fontScheme><a:fmtScheme name="Office"><a:fillStyleLst>${solid.repeat(3)}</a:fillStyleLst><a:lnStyleLst>${line(6350)}${line(12700)}${line(19050)}</a:lnStyleLst><a:effectStyleLst>${effect.repeat(3)}</a:effectStyleLst><a:bgFillStyleLst>${solid.repeat(3)}</a:bgFillStyleLst></a:fmtScheme></a:themeElements></a:theme>`;
}
