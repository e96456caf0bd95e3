/**
 * Turns a file's bytes into an opened workbook, or into a sentence that the person holding the file can act on.
 *
 * What the package says it is decides, never the file's name: the main part's content type is the fact. Nothing is
 * changed by opening. The questions every reader asks of a package (relationships, targets, content types) stand here
 * too.
 */
import { OpcError, OpcPackage } from '../../hearthkit/package.ts';
import { isLocked } from '../files/locked.ts';
import { crowdedWithRules, RULES_LEFT_OUT } from './crowded.ts';
import { partText } from './parts.ts';
import { AnswerDigits } from './rounded.ts';
import { attr, findTag, findTags, isTrue, numberAttr, prefixedAttr } from './tags.ts';
import type {
  BookKind,
  BookSheet,
  OpenedBook,
  OpenRefusal,
  PackageView,
  Relationship,
  Relationships,
} from './types.ts';
import { hasUnanswered } from './unanswered.ts';

export { textOf } from './parts.ts';

/** What a reader needs of a package. */
export type PartSource = Pick<PackageView, 'has' | 'read' | 'changed' | 'typeOf'> & Partial<Pick<PackageView, 'names'>>;

type MainType = { readonly kind: BookKind; readonly readOnly: boolean; readonly why: string | null };

/** The main part's content type to the kind of workbook. */
const MAIN_TYPES: ReadonlyMap<string, MainType> = new Map<string, MainType>([
  [
    'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml',
    { kind: 'xlsx', readOnly: false, why: null },
  ],
  ['application/vnd.ms-excel.sheet.macroEnabled.main+xml', { kind: 'xlsm', readOnly: false, why: null }],
  [
    'application/vnd.openxmlformats-officedocument.spreadsheetml.template.main+xml',
    {
      kind: 'xltx',
      readOnly: true,
      why: 'This is an Excel template. It is open to read only, so the template itself stays as it is — Save as makes a workbook from it.',
    },
  ],
  [
    'application/vnd.ms-excel.template.macroEnabled.main+xml',
    {
      kind: 'xltm',
      readOnly: true,
      why: 'This is an Excel template with macros. It is open to read only, so none of its macros runs — Save as makes a workbook from it, its macros kept.',
    },
  ],
]);

const NOT_A_WORKBOOK: readonly { readonly is: (type: string) => boolean; readonly why: string }[] = [
  {
    is: type => type.startsWith('application/vnd.ms-excel.sheet.binary'),
    why: 'This is an Excel binary workbook (.xlsb). Save it as an Excel Workbook (.xlsx) in Excel, then open that here.',
  },
  {
    is: type => type.includes('wordprocessingml'),
    why: "This is a Word document with a spreadsheet's name. Open it in a word processor — Quorvel Folvane opens .docx.",
  },
  {
    is: type => type.includes('presentationml'),
    why: "This is a PowerPoint presentation with a spreadsheet's name. Open it in a presentation app.",
  },
];

const WHY = {
  LOCKED:
    'This workbook is locked with a password. Open it from the start screen or the Open window, and you are asked for the password.',
  OLE_COMPOUND_FILE:
    'This file is an older kind of Excel file — an .xls workbook from before Office 2007, by the look of it — whatever its name says. Open it in Excel and save it as an Excel Workbook (.xlsx), then open that here.',
  UNREADABLE: 'This file could not be read as a workbook. Nothing has been changed; the file on disk is untouched.',
  NO_MAIN_PART:
    'This file is a zip, but not an Office file: it has no main part. If it came from a program that exports spreadsheets, save it again as an Excel Workbook (.xlsx).',
  UNKNOWN_MAIN_TYPE:
    'This file is an Office package, but not one this app recognises as a workbook. Save it as an Excel Workbook (.xlsx) and open that.',
  NO_WORKBOOK_ROOT:
    "This workbook's main part is not a workbook. The file may be damaged; the copy on disk has not been changed.",
  NO_SHEETS: 'This workbook has no sheets in it. The file may be damaged; the copy on disk has not been changed.',
  REPEATED_SHEETS:
    'This workbook lists one and the same sheet again and again, so it is not opened. The file may be damaged; the copy on disk has not been changed.',
  TOO_MANY_SHEETS:
    'This workbook lists more than 5,000 sheets, which no usual workbook does, so it is not opened. The copy on disk has not been changed.',
} as const;

/** A program that makes a sheet a day comes to some hundreds. */
const MOST_SHEETS = 5_000;

/** Each sheet that names another one's part is read anew. */
const MOST_REPEATED = 10;

const notOpened = (code: keyof typeof WHY): OpenRefusal => ({ ok: false, why: WHY[code], code });

export const RELS_NS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';

const CONTENT_TYPES = '[Content_Types].xml';

// ---- Opening --------------------------------------------------------------------------------------------------------

/**
 * With another opened workbook as `beside`, parts that both keep as the same compressed bytes are not checked again.
 * `texts` are those of parts that were made just now.
 */
export function openWorkbook(
  bytes: Uint8Array,
  beside: { readonly pkg: PackageView } | null = null,
  texts?: ReadonlyMap<string, string>,
): OpenedBook | OpenRefusal {
  let pkg: OpcPackage;
  const crowded = new Set<string>();
  let unanswered = false;
  const digits = new AnswerDigits();
  const look = (entry: string, content: Uint8Array): void => {
    if (crowdedWithRules(entry, content)) crowded.add(entry);
    unanswered ||= hasUnanswered(entry, content);
    digits.see(entry, content);
  };
  try {
    pkg = OpcPackage.open(bytes, beside?.pkg instanceof OpcPackage ? beside.pkg : undefined, texts, look);
  } catch (error) {
    if (!(error instanceof OpcError)) return notOpened('UNREADABLE');
    if (error.code !== 'OLE_COMPOUND_FILE') return { ok: false, why: error.message, code: error.code };
    return notOpened(isLocked(bytes) ? 'LOCKED' : 'OLE_COMPOUND_FILE');
  }

  const workbookPart = mainPart(pkg);
  if (workbookPart === null) return notOpened('NO_MAIN_PART');

  const type = contentTypeOf(pkg, workbookPart) ?? '';
  const known = MAIN_TYPES.get(type);
  if (known === undefined) {
    const other = NOT_A_WORKBOOK.find(kind => kind.is(type));
    return other === undefined ? notOpened('UNKNOWN_MAIN_TYPE') : { ok: false, why: other.why, code: 'NOT_A_WORKBOOK' };
  }

  const text = partText(pkg, workbookPart);
  const root = findTag(text, 'workbook');
  if (root === null) return notOpened('NO_WORKBOOK_ROOT');
  const rels = readRels(pkg, workbookPart);
  const tags = findTags(text, 'sheet');
  if (tags.length > MOST_SHEETS) return notOpened('TOO_MANY_SHEETS');
  const sheets = tags.map((tag, index): BookSheet => {
    const rel = rels.get(prefixedAttr(tag, 'id') ?? '');
    return {
      index,
      name: attr(tag, 'name') || `Sheet ${index + 1}`,
      sheetId: numberAttr(tag, 'sheetId') || null,
      state: stateOf(attr(tag, 'state')),
      part: rel !== undefined && !rel.external && pkg.has(rel.target) ? rel.target : null,
      type: rel?.type.split('/').at(-1) || 'unknown',
    };
  });
  if (sheets.length === 0) return notOpened('NO_SHEETS');
  const parts = sheets.flatMap(({ part }) => part ?? []);
  if (parts.length - new Set(parts).size > MOST_REPEATED) return notOpened('REPEATED_SHEETS');

  // Too many formats for rules leave every sheet without them.
  const formats = [...crowded].some(part => !parts.includes(part));
  const date1904 = attr(findTag(text, 'workbookPr'), 'date1904')?.toLowerCase() ?? '';
  return {
    ok: true,
    ...known,
    ...(crowded.size === 0 ? {} : { readOnly: true, why: RULES_LEFT_OUT }),
    workbookPart,
    unruled: new Set(formats ? parts : parts.filter(part => crowded.has(part))),
    unanswered,
    rounded: digits.areRounded,
    sheets,
    activeTab: frontOf(sheets, numberAttr(findTag(text, 'workbookView'), 'activeTab') ?? 0),
    date1904: isTrue(date1904),
    pkg,
  };
}

const stateOf = (state: string | null): BookSheet['state'] =>
  state === 'hidden' || state === 'veryHidden' ? state : 'visible';

/** The sheet the file names when it shows, else the first that does. */
function frontOf(sheets: readonly BookSheet[], active: number): number {
  if (sheets[active]?.state === 'visible') return active;
  return Math.max(
    0,
    sheets.findIndex(sheet => sheet.state === 'visible'),
  );
}

/** The part that a workbook is kept in, whatever it is called. */
export const mainPart = (pkg: PartSource): string | null => relatedPart(pkg, readRels(pkg, ''), '/officeDocument');

/** Whether a workbook has macro code. One of the kind that can hold it may have none. */
export const hasMacros = (pkg: PartSource, workbookPart: string): boolean =>
  [...readRels(pkg, workbookPart).values()].some(({ type }) => type.endsWith('/vbaProject'));

// ---- Names, relationships and content types -------------------------------------------------------------------------

/** A part's name as its entry is named: without leading slashes. */
export const entryName = (partName: string | null): string => (partName ?? '').replace(/^\/+/, '');

const folderOf = (entry: string): string => entry.slice(0, entry.lastIndexOf('/') + 1);

/** The entry an entry's relationships live in; the package's own for ''. */
export function relsFor(entry: string): string {
  const folder = folderOf(entry);
  return `${folder}_rels/${entry.slice(folder.length)}.rels`;
}

/**
 * A relationship's target as an entry's name, or null for one that names none: a shape's link leads to "#Plan!A1", a place
 * in the workbook. Targets are not percent-decoded.
 */
export function resolveTarget(sourceEntry: string, target: string): string | null {
  if (target === '' || target.startsWith('#')) return null;
  if (target.startsWith('/')) return entryName(target);
  const steps: string[] = [];
  for (const step of (folderOf(sourceEntry) + target).split('/')) {
    if (step === '..') steps.pop();
    else if (step !== '' && step !== '.') steps.push(step);
  }
  return steps.join('/');
}

/** Says which entry a name stands for. Letter case does not count in part names, and some programs mix it. */
function entriesOf(pkg: PartSource): (name: string) => string {
  let byLower: Map<string, string> | null = null;
  return name => {
    if (name === '' || pkg.has(name)) return name;
    // Of two that differ in case alone the first counts.
    byLower ??= new Map((pkg.names?.() ?? []).map(entry => [entry.toLowerCase(), entry] as const).reverse());
    return byLower.get(name.toLowerCase()) ?? name;
  };
}

/** What a part relates to, by id, in the file's order; the package's own relationships for ''. */
export function readRels(pkg: PartSource, sourceEntry: string): Relationships {
  const rels = new Map<string, Relationship>();
  const entryFor = entriesOf(pkg);
  for (const tag of findTags(partText(pkg, relsFor(sourceEntry)), 'Relationship')) {
    const id = attr(tag, 'Id');
    if (id === null) continue;
    const external = attr(tag, 'TargetMode') === 'External';
    const target = attr(tag, 'Target') ?? '';
    rels.set(id, {
      type: attr(tag, 'Type') ?? '',
      target: external ? target : entryFor(resolveTarget(sourceEntry, target) ?? ''),
      external,
    });
  }
  return rels;
}

/**
 * The names that a new part leaves alone, in small letters: every part's, and each that a relationship leads to although
 * no part has it. Some programs leave such ones behind, and the new part would become theirs.
 */
export function namesTaken(pkg: PackageView): Set<string> {
  const names = pkg.names();
  const taken = new Set(names.map(name => name.toLowerCase()));
  for (const name of names) {
    for (const { target, external } of readRels(pkg, name).values()) if (!external) taken.add(target.toLowerCase());
  }
  return taken;
}

/** The parts that some sources relate to, and those that these do in turn; `not` one of these, nor what only it leads to. */
export function partsBehind(
  pkg: PartSource,
  sources: Iterable<string>,
  not: ReadonlySet<string> = new Set(),
): ReadonlySet<string> {
  const found = new Set<string>();
  const left = [...sources];
  for (let source = left.pop(); source !== undefined; source = left.pop()) {
    for (const { target, external } of readRels(pkg, source).values()) {
      if (external || not.has(target) || found.has(target) || !pkg.has(target)) continue;
      found.add(target);
      left.push(target);
    }
  }
  return found;
}

/** The part that the first internal relationship of a kind names, by how its type ends, where the package has it. */
export function relatedPart(pkg: PartSource, rels: Relationships, typeEnd: string): string | null {
  for (const rel of rels.values()) {
    if (rel.type.endsWith(typeEnd) && !rel.external && pkg.has(rel.target)) return rel.target;
  }
  return null;
}

/** An entry's declared content type: its own, else its extension's, else null. */
const contentTypeOf = (pkg: PartSource, entry: string): string | null => contentTypesOf(pkg)(entry);

/** What tells entries' declared content types, the declarations read once. */
export function contentTypesOf(pkg: PartSource): (entry: string) => string | null {
  const text = partText(pkg, CONTENT_TYPES);
  const overrides = firstBy(text, 'Override', 'PartName');
  const defaults = firstBy(text, 'Default', 'Extension');
  return entry => {
    const own = pkg.typeOf?.(entry) ?? null;
    if (own !== null) return own;
    const name = entry.toLowerCase();
    const declared = overrides.get(name);
    return declared === undefined ? (defaults.get(extensionOf(name)) ?? null) : declared;
  };
}

function firstBy(text: string, local: string, key: string): Map<string, string | null> {
  const types = new Map<string, string | null>();
  for (const tag of findTags(text, local)) {
    const name = attr(tag, key);
    const lower = entryName(name).toLowerCase();
    if (name !== null && !types.has(lower)) types.set(lower, attr(tag, 'ContentType'));
  }
  return types;
}

/** What follows the last dot of an entry's last segment; '' when that dot is its first character or missing. */
export function extensionOf(entry: string): string {
  const segment = entry.slice(folderOf(entry).length);
  const dot = segment.lastIndexOf('.');
  return dot > 0 ? segment.slice(dot + 1) : '';
}
