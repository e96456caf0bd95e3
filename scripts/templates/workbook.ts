/** A laid-out sheet in one design as a workbook's bytes: the same every time. */
import { blankParts, packed, type TextPart } from '../../src/xlsx/files/blank.ts';
import type { PlainValue } from '../../src/xlsx/formula/types.ts';
import { areaText } from '../../src/xlsx/read/areas.ts';
import { cellRef, colName } from '../../src/xlsx/read/view.ts';
import { escapeAttr, escapeText, numberText, preserves } from '../../src/xlsx/write/splice.ts';
import { type Design, type Line, type Look, TONES } from './designs.ts';
import { absolute } from './references.ts';
import type { Format, Laid, LaidCell, Tone } from './types.ts';

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const DECLARED = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';

/** The numbers of formats; dates and times are the built-in ones, which each computer shows in its own way. */
const FORMATS: { readonly [Each in Format]: number } = {
  text: 0,
  digits: 49,
  words: 0,
  money: 4,
  whole: 3,
  number: 0,
  decimal: 4,
  percent: 9,
  rate: 10,
  date: 14,
  time: 20,
  hours: 164,
};
const OWN_FORMATS = '<numFmts count="1"><numFmt numFmtId="164" formatCode="[h]:mm"/></numFmts>';

/** Each markup once, by its place in the list. */
class Places {
  readonly #places: Map<string, number>;
  constructor(...first: readonly string[]) {
    this.#places = new Map(first.map((markup, at) => [markup, at]));
  }
  of(markup: string): number {
    const place = this.#places.get(markup) ?? this.#places.size;
    this.#places.set(markup, place);
    return place;
  }
  list(name: string): string {
    return `<${name} count="${this.#places.size}">${[...this.#places.keys()].join('')}</${name}>`;
  }
  get size(): number {
    return this.#places.size;
  }
}

const solid = (colour: string): string =>
  `<fill><patternFill patternType="solid"><fgColor rgb="FF${colour}"/><bgColor indexed="64"/></patternFill></fill>`;

const side = (name: string, line: Line | undefined): string =>
  line === undefined ? `<${name}/>` : `<${name} style="${line.style}"><color rgb="FF${line.colour}"/></${name}>`;

const CALIBRI =
  '<font><sz val="11"/><color theme="1"/><name val="Calibri"/><family val="2"/><scheme val="minor"/></font>';

function fontOf({ name = 'Calibri', size = 11, bold, colour }: NonNullable<Look['font']>): string {
  const shown = colour === undefined ? '<color theme="1"/>' : `<color rgb="FF${colour}"/>`;
  const family = name === 'Georgia' || name === 'Constantia' ? 1 : 2;
  const scheme = name === 'Calibri' ? '<scheme val="minor"/>' : '';
  return `<font>${bold ? '<b/>' : ''}<sz val="${size}"/>${shown}<name val="${name}"/><family val="${family}"/>${scheme}</font>`;
}

/** The looks of a workbook's cells, gathered as they are asked for. */
class Styles {
  readonly #fonts = new Places(CALIBRI);
  readonly #fills = new Places(
    '<fill><patternFill patternType="none"/></fill>',
    '<fill><patternFill patternType="gray125"/></fill>',
  );
  readonly #borders = new Places('<border><left/><right/><top/><bottom/><diagonal/></border>');
  readonly #looks = new Places('<xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/>');
  readonly #tones = new Places();

  /** `tall` is a cell to write into, from its top; elsewhere a row grows with its longest text, and all stand in its middle. */
  look({ font, fill, left, right, top, bottom }: Look, { format, align }: LaidCell, tall: boolean): number {
    const sides = [side('left', left), side('right', right), side('top', top), side('bottom', bottom)].join('');
    const ids = {
      numFmtId: FORMATS[format],
      fontId: font === undefined ? 0 : this.#fonts.of(fontOf(font)),
      fillId: fill === undefined ? 0 : this.#fills.of(solid(fill)),
      borderId: this.#borders.of(`<border>${sides}<diagonal/></border>`),
    };
    const applied = ['NumberFormat', 'Font', 'Fill', 'Border'].filter((_, at) => Object.values(ids)[at] !== 0);
    const attributes = [
      ...Object.entries(ids).map(([name, id]) => `${name}="${id}"`),
      'xfId="0"',
      ...applied.map(name => `apply${name}="1"`),
    ].join(' ');
    const isPlain = align === undefined || (align === 'left' && format === 'words');
    const across = isPlain ? '' : align === 'inset' ? ' horizontal="left" indent="1"' : ` horizontal="${align}"`;
    const isWords = format === 'words';
    const lines = `vertical="${isWords && tall ? 'top' : 'center'}"${isWords ? ' wrapText="1"' : ''}`;
    // An order's number stands at the left too, in a column of texts.
    return this.#looks.of(`<xf ${attributes} applyAlignment="1"><alignment${across} ${lines}/></xf>`);
  }

  tone(tone: Tone): number {
    const { colour, fill } = TONES[tone];
    const behind = fill === null ? '' : `<fill><patternFill><bgColor rgb="FF${fill}"/></patternFill></fill>`;
    return this.#tones.of(`<dxf><font><color rgb="FF${colour}"/></font>${behind}</dxf>`);
  }

  markup(): string {
    return `${DECLARED}<styleSheet xmlns="${MAIN}">${OWN_FORMATS}${this.#fonts.list('fonts')}${this.#fills.list('fills')}${this.#borders.list('borders')}<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>${this.#looks.list('cellXfs')}<cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles>${this.#tones.list('dxfs')}<tableStyles count="0" defaultTableStyle="TableStyleMedium2" defaultPivotStyle="PivotStyleLight16"/></styleSheet>`;
  }
}

/** `held` is a value, a formula's answer, or undefined for an empty cell. */
function cellMarkup(
  { row, col, formula }: LaidCell,
  look: number,
  held: PlainValue | undefined,
  texts: Places,
): string {
  const opened = `<c r="${cellRef(row, col)}" s="${look}"`;
  if (held === undefined) return `${opened}/>`;
  const worked = formula === null ? '' : `<f>${escapeText(formula)}</f>`;
  if (typeof held === 'number') return `${opened}>${worked}<v>${numberText(held)}</v></c>`;
  if (typeof held === 'boolean') return `${opened} t="b">${worked}<v>${held ? 1 : 0}</v></c>`;
  if (typeof held !== 'string') throw new Error(`templates: ${formula} comes to ${JSON.stringify(held)}`);
  if (formula !== null) return `${opened} t="str">${worked}<v>${escapeText(held)}</v></c>`;
  const spaces = preserves(held) ? ' xml:space="preserve"' : '';
  return `${opened} t="s"><v>${texts.of(`<si><t${spaces}>${escapeText(held)}</t></si>`)}</v></c>`;
}

type Contents = ReadonlyMap<string, PlainValue>;

function rowsMarkup(laid: Laid, held: Contents, design: Design, styles: Styles, texts: Places): string {
  const rows = new Map<number, string>();
  const last = Math.max(...laid.cells.map(({ row }) => row), ...laid.heights.keys());
  for (const cell of laid.cells) {
    const look = styles.look(design.looks[cell.role], cell, laid.heights.has(cell.row));
    const markup = cellMarkup(cell, look, held.get(cellRef(cell.row, cell.col)), texts);
    rows.set(cell.row, (rows.get(cell.row) ?? '') + markup);
  }
  return Array.from({ length: last }, (_, at) => {
    const [height, cells] = [laid.heights.get(at + 1), rows.get(at + 1)];
    if (height === undefined && cells === undefined) return '';
    const sized = height === undefined ? '' : ` ht="${height}" customHeight="1"`;
    return cells === undefined ? `<row r="${at + 1}"${sized}/>` : `<row r="${at + 1}"${sized}>${cells}</row>`;
  }).join('');
}

/** Where the work begins: the first cell that a person fills in. */
export function firstToFill({ cells }: Laid): string {
  const first = cells.find(({ typed, given }) => typed && !given) ?? cells.find(({ typed }) => typed);
  if (first === undefined) throw new Error('templates: a sheet with nothing to fill in');
  return cellRef(first.row, first.col);
}

function rulesMarkup({ entryRules, colourRules }: Laid, styles: Styles): string {
  const colours = colourRules.map(
    ({ area, formula, tone, alone }, at) =>
      `<conditionalFormatting sqref="${area}"><cfRule type="expression" dxfId="${styles.tone(tone)}" priority="${at + 1}"${alone ? ' stopIfTrue="1"' : ''}><formula>${escapeText(formula)}</formula></cfRule></conditionalFormatting>`,
  );
  const entries = entryRules.map(({ area, type, from, to, says, tells }) => {
    const upper = to === undefined ? '' : `<formula2>${to}</formula2>`;
    return `<dataValidation type="${type}"${tells ? ' errorStyle="information"' : ''} allowBlank="1" showInputMessage="1" showErrorMessage="1" error="${escapeAttr(says)}" sqref="${area}"><formula1>${escapeText(from)}</formula1>${upper}</dataValidation>`;
  });
  const all =
    entries.length === 0 ? '' : `<dataValidations count="${entries.length}">${entries.join('')}</dataValidations>`;
  return colours.join('') + all;
}

/** Digits that are meant to be text are no mistake, and Excel is told so. */
function digitsMarkup({ cells }: Laid): string {
  const columns = Map.groupBy(
    cells.filter(({ format, typed }) => format === 'digits' && typed),
    ({ col }) => col,
  );
  const areas = Array.from(columns, ([col, lines]) => {
    const rows = lines.map(({ row }) => row);
    return areaText({ top: Math.min(...rows), bottom: Math.max(...rows), left: col, right: col });
  });
  return areas.length === 0
    ? ''
    : `<ignoredErrors><ignoredError sqref="${areas.join(' ')}" numberStoredAsText="1"/></ignoredErrors>`;
}

function sheetMarkup(laid: Laid, rows: string, design: Design, styles: Styles): string {
  const { widths, joined, pinned, landscape, onePage } = laid;
  const cols = widths.map(
    (width, at) => `<col min="${at + 1}" max="${at + 1}" width="${width + 0.7109375}" customWidth="1"/>`,
  );
  const at = firstToFill(laid);
  const pane =
    pinned === 0
      ? ''
      : `<pane ySplit="${pinned}" topLeftCell="A${pinned + 1}" activePane="bottomLeft" state="frozen"/>`;
  const selection = `<selection${pinned === 0 ? '' : ' pane="bottomLeft"'} activeCell="${at}" sqref="${at}"/>`;
  const last = laid.cells.at(-1)!;
  const joins =
    joined.length === 0
      ? ''
      : `<mergeCells count="${joined.length}">${joined.map(ref => `<mergeCell ref="${ref}"/>`).join('')}</mergeCells>`;
  return [
    `${DECLARED}<worksheet xmlns="${MAIN}" xmlns:r="${OFFICE}">`,
    `<sheetPr><tabColor rgb="FF${design.swatch.band.slice(1)}"/><pageSetUpPr fitToPage="1"/></sheetPr>`,
    `<dimension ref="A1:${colName(widths.length)}${last.row}"/>`,
    `<sheetViews><sheetView showGridLines="0" tabSelected="1" workbookViewId="0">${pane}${selection}</sheetView></sheetViews>`,
    `<sheetFormatPr defaultRowHeight="15"/><cols>${cols.join('')}</cols><sheetData>${rows}</sheetData>`,
    joins,
    rulesMarkup(laid, styles),
    '<printOptions horizontalCentered="1"/><pageMargins left="0.5" right="0.5" top="0.6" bottom="0.6" header="0.3" footer="0.3"/>',
    `<pageSetup paperSize="9"${onePage ? '' : ' fitToHeight="0"'} orientation="${landscape ? 'landscape' : 'portrait'}"/>`,
    onePage ? '' : '<headerFooter><oddFooter>&amp;CPage &amp;P of &amp;N</oddFooter></headerFooter>',
    digitsMarkup(laid),
    '</worksheet>',
  ].join('');
}

/** The design's colours and typefaces are also those that charts and pickers offer. */
function themed(theme: string, { swatch, heading }: Design): string {
  const [band, accent] = [swatch.band.slice(1), swatch.accent.slice(1)];
  return theme
    .replace(/(<a:accent1><a:srgbClr val=")\w+/, `$1${accent}`)
    .replace(/(<a:accent2><a:srgbClr val=")\w+/, `$1${band}`)
    .replace(/(<a:majorFont><a:latin typeface=")[^"]*"[^/]*/, `$1${heading}"`)
    .replace(/(<a:minorFont><a:latin typeface=")[^"]*"[^/]*/, '$1Calibri"');
}

/** What repeats on every page, and how far the sheet is printed where a cell says that. */
function printNames({ name, repeated, printed, widths }: Laid): string {
  const sheet = `'${name.replaceAll("'", "''")}'!`;
  const names: (readonly [name: string, text: string])[] = [];
  if (printed !== null) {
    const { list, lines } = printed;
    const last = `$${colName(widths.length)}`;
    const end = `INDEX(${sheet}${last}$${list.head}:${last}$${list.close},${sheet}${absolute(lines)}+1)`;
    names.push(['_xlnm.Print_Area', `${sheet}$A$1:${end}`]);
  }
  if (repeated !== null) names.push(['_xlnm.Print_Titles', `${sheet}$${repeated}:$${repeated}`]);
  const defined = names.map(
    ([own, text]) => `<definedName name="${own}" localSheetId="0">${escapeText(text)}</definedName>`,
  );
  return defined.length === 0 ? '' : `<definedNames>${defined.join('')}</definedNames>`;
}

export function workbook(laid: Laid, held: Contents, design: Design): Uint8Array {
  const [styles, texts] = [new Styles(), new Places()];
  const sheet = sheetMarkup(laid, rowsMarkup(laid, held, design, styles, texts), design, styles);
  const name = escapeAttr(laid.name);
  const changed: { readonly [part: string]: (text: string) => string } = {
    '[Content_Types].xml': text =>
      text.replace(
        '</Types>',
        '<Override PartName="/xl/sharedStrings.xml" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.sharedStrings+xml"/></Types>',
      ),
    'xl/_rels/workbook.xml.rels': text =>
      text.replace(
        '</Relationships>',
        `<Relationship Id="rId4" Type="${OFFICE}/sharedStrings" Target="sharedStrings.xml"/></Relationships>`,
      ),
    'xl/workbook.xml': text =>
      text
        .replace(/<xr:revisionPtr[^>]*>/, '')
        .replace(/ xr2:uid="[^"]*"/, '')
        .replace('name="Sheet1"', `name="${name}"`)
        .replace('</sheets>', `</sheets>${printNames(laid)}`),
    'xl/worksheets/sheet1.xml': () => sheet,
    'xl/styles.xml': () => styles.markup(),
    'xl/theme/theme1.xml': text => themed(text, design),
    // Nobody made it at any moment: the copy's own dates are its file's.
    'docProps/core.xml': text => text.replace(/<dcterms:created.*<\/dcterms:modified>/, ''),
    'docProps/app.xml': text => text.replace('Sheet1', name),
  };
  const parts: TextPart[] = blankParts(new Date(0), () => '').map(part => ({
    name: part.name,
    text: changed[part.name]?.(part.text) ?? part.text,
  }));
  parts.push({
    name: 'xl/sharedStrings.xml',
    text: `${DECLARED}${texts.list('sst').replace('<sst', `<sst xmlns="${MAIN}"`)}`,
  });
  return packed(parts);
}
