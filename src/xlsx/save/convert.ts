/**
 * A template made into a workbook, and a workbook with macros saved without them. Only what says the kind of file, and the
 * macro project with whatever declares it, differs from the bytes given; every other part is copied as it arrived.
 *
 * What is not laid out as Excel lays it out is refused: a declaration left behind would make Excel call the file damaged.
 */
import { OpcPackage } from '../../hearthkit/package.ts';
import { textOf } from '../read/parts.ts';
import { extensionOf, type PartSource, readRels, relsFor } from '../read/workbook.ts';

const TYPES = '[Content_Types].xml';
const BOOK = 'xl/workbook.xml';
const BOOK_RELS = 'xl/_rels/workbook.xml.rels';

const SHEET = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml';
const MACRO_SHEET = 'application/vnd.ms-excel.sheet.macroEnabled.main+xml';
const PROJECT = 'application/vnd.ms-office.vbaProject';

const TEMPLATE_TO_WORKBOOK: readonly (readonly [template: string, workbook: string])[] = [
  ['application/vnd.openxmlformats-officedocument.spreadsheetml.template.main+xml', SHEET],
  ['application/vnd.ms-excel.template.macroEnabled.main+xml', MACRO_SHEET],
];

const typed = (type: string): string => `ContentType="${type}"`;
const partText = (pkg: OpcPackage, part: string): string => textOf(pkg.read(part));
const put = (pkg: OpcPackage, part: string, text: string): void => pkg.replace(part, new TextEncoder().encode(text));

/** The text with its one occurrence replaced; null when it stands there not at all or more than once. */
function withOne(text: string, old: string, now: string): string | null {
  const at = text.indexOf(old);
  if (at < 0 || text.includes(old, at + old.length)) return null;
  return text.slice(0, at) + now + text.slice(at + old.length);
}

/** Null for a package that does not say it is a template. */
export function asWorkbookFromTemplate(bytes: Uint8Array): Uint8Array | null {
  const pkg = OpcPackage.open(bytes);
  if (!pkg.has(TYPES)) return null;
  const types = partText(pkg, TYPES);
  for (const [template, workbook] of TEMPLATE_TO_WORKBOOK) {
    const text = withOne(types, typed(template), typed(workbook));
    if (text === null) continue;
    put(pkg, TYPES, text);
    return pkg.toBuffer();
  }
  return null;
}

// ---- Without macros -----------------------------------------------------------------------------------------------------------

const REFUSALS = {
  layout: 'This workbook is not laid out as Excel lays one out, so it is not saved without its macros.',
  others:
    'This workbook has macro sheets or controls as well as macro code. Saving it without its macros was not asked of Excel for those yet.',
  none: 'This workbook has no macro project to leave out.',
  plain: 'This is not a workbook with macros, so there are none to leave out.',
  shared: "Another part of this workbook shares its macro project's kind of file, which was not asked of Excel yet.",
  rels: "This workbook's relationships are not laid out as Excel lays them out, so it is not saved without its macros.",
  groups:
    'This workbook has function groups of its own. Saving it without its macros was not asked of Excel for those yet.',
};

type WithoutMacros = { readonly ok: true; readonly bytes: Uint8Array } | { readonly ok: false; readonly why: string };

/** Whether a workbook has macro code. One of the kind that can hold it may have none. */
export const hasMacros = (pkg: PartSource, workbookPart: string): boolean =>
  [...readRels(pkg, workbookPart).values()].some(({ type }) => type.endsWith('/vbaProject'));

const refused = (why: string): WithoutMacros => ({ ok: false, why });

/** What ties a workbook to macro code beside its project. */
const MACRO_KINDS = /\/(?:xlMacrosheet|xlIntlMacrosheet|dialogsheet|activeXControlBinary|control)$/;

export function asWorkbookWithoutMacros(bytes: Uint8Array): WithoutMacros {
  const pkg = OpcPackage.open(bytes);
  if (![TYPES, BOOK, BOOK_RELS].every(part => pkg.has(part))) return refused(REFUSALS.layout);
  const rels = [...readRels(pkg, BOOK)];
  if (rels.some(([, { type }]) => MACRO_KINDS.test(type))) return refused(REFUSALS.others);
  const projects = rels.filter(([, { type, external }]) => type.endsWith('/vbaProject') && !external);
  const main = withOne(partText(pkg, TYPES), typed(MACRO_SHEET), typed(SHEET));
  const [found] = projects;
  if ((found === undefined && main === null) || projects.length > 1) return refused(REFUSALS.none);
  if (main === null) return refused(REFUSALS.plain);
  if (found === undefined) return withoutKind(pkg, main);
  const [id, { target: project }] = found;
  const going = partsOf(pkg, project);
  const types = undeclared(pkg, main, project, going);
  if (!types.ok) return types;
  const left = cut(
    partText(pkg, BOOK_RELS),
    tag => /^<(?:[\w.-]+:)?Relationship\s/.test(tag) && attr(tag, 'Id') === id,
  );
  if (left === null) return refused(REFUSALS.rels);
  const book = withoutProjectMarks(partText(pkg, BOOK));
  if (book === null) return refused(REFUSALS.groups);

  put(pkg, TYPES, types.text);
  put(pkg, BOOK_RELS, left);
  put(pkg, BOOK, book);
  for (const part of going) pkg.remove(part);
  return { ok: true, bytes: pkg.toBuffer() };
}

/** A workbook that could have held macros and has none: only what it calls itself changes. */
function withoutKind(pkg: OpcPackage, main: string): WithoutMacros {
  const types = undeclared(pkg, main, 'xl/vbaProject.bin', new Set());
  if (!types.ok) return types;
  const book = withoutProjectMarks(partText(pkg, BOOK));
  if (book === null) return refused(REFUSALS.groups);
  put(pkg, TYPES, types.text);
  put(pkg, BOOK, book);
  return { ok: true, bytes: pkg.toBuffer() };
}

/** The project, what it points at (its signatures) and the part that says so. */
function partsOf(pkg: OpcPackage, project: string): ReadonlySet<string> {
  const going = new Set<string>();
  if (pkg.has(project)) going.add(project);
  const rels = relsFor(project);
  if (!pkg.has(rels)) return going;
  for (const { target, external } of readRels(pkg, project).values()) {
    if (!external && pkg.has(target)) going.add(target);
  }
  return going.add(rels);
}

const attr = (tag: string, name: string): string | null =>
  new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`)
    .exec(tag)
    ?.slice(1)
    .find(value => value !== undefined) ?? null;

/** The text without its first empty element that answers; null when none does. */
function cut(text: string, wanted: (tag: string) => boolean): string | null {
  for (const found of text.matchAll(/<[^<>]*\/>/g)) {
    if (wanted(found[0])) return text.slice(0, found.index) + text.slice(found.index + found[0].length);
  }
  return null;
}

/** The content types without any declaration of the parts that go. */
function undeclared(
  pkg: OpcPackage,
  types: string,
  project: string,
  going: ReadonlySet<string>,
): { readonly ok: true; readonly text: string } | (WithoutMacros & { readonly ok: false }) {
  const extension = extensionOf(project).toLowerCase();
  const byExtension = `<default extension="${extension}" contenttype="${PROJECT.toLowerCase()}"/>`;
  const plain = cut(types, tag => tag.toLowerCase() === byExtension);
  if (plain !== null && pkg.names().some(name => !going.has(name) && extensionOf(name).toLowerCase() === extension)) {
    return { ok: false, why: REFUSALS.shared };
  }
  let text = plain ?? types;
  for (const part of going) {
    const name = `/${part}`;
    text = cut(text, tag => tag.startsWith(`<Override PartName="${name}" ContentType="`)) ?? text;
    // One written in another way would stay behind and name a part that is gone.
    if (
      text.toLowerCase().includes(`"${name.toLowerCase()}"`) ||
      text.toLowerCase().includes(`'${name.toLowerCase()}'`)
    ) {
      return { ok: false, why: REFUSALS.layout };
    }
  }
  return { ok: true, text };
}

/** The workbook part without the project's id and the empty function groups; null when it has groups of its own. */
function withoutProjectMarks(text: string): string | null {
  const unnamed = text.replace(/<(?:[\w.-]+:)?fileVersion\b[^<>]*>/, tag =>
    tag.replace(/ codeName="\{[0-9A-Fa-f-]+\}"/, ''),
  );
  const groups = /<(?:[\w.-]+:)?functionGroups\b[^<>]*>/.exec(unnamed);
  if (groups !== null && !groups[0].endsWith('/>')) return null;
  return unnamed.replace(/<(?:[\w.-]+:)?functionGroups builtInGroupCount="19"\/>/, '');
}
