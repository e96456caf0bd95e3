/**
 * A template made into a workbook, and a workbook with macros saved without them. Only what says the kind of file, and the
 * macro project with whatever declares it, differs from the bytes given; every other part is copied as it arrived.
 */

import { OpcPackage } from '../../hearthkit/package.ts';
import { type Refusal, refused } from '../numbers/refusal.ts';
import { textOf } from '../read/parts.ts';
import { attr, findTag, findTags, findTagsAmong } from '../read/tags.ts';
import { contentTypesOf, mainPart, readRels, relsFor } from '../read/workbook.ts';
import { endOf, innerOf } from '../write/elements.ts';
import { typesWith, withRelationships } from '../write/packagelists.ts';
import { attrValueSpan, spliced, tagWithAttr } from '../write/splice.ts';
import type { Splice } from '../write/types.ts';

const TYPES = '[Content_Types].xml';

const SHEET = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml';
const MACRO_SHEET = 'application/vnd.ms-excel.sheet.macroEnabled.main+xml';
const PROJECT = 'application/vnd.ms-office.vbaProject';

const TEMPLATE_TO_WORKBOOK: readonly (readonly [template: string, workbook: string])[] = [
  ['application/vnd.openxmlformats-officedocument.spreadsheetml.template.main+xml', SHEET],
  ['application/vnd.ms-excel.template.macroEnabled.main+xml', MACRO_SHEET],
];

const partText = (pkg: OpcPackage, part: string): string => textOf(pkg.read(part));
const put = (pkg: OpcPackage, part: string, text: string): void => pkg.replace(part, new TextEncoder().encode(text));
const splice = (text: string, splices: readonly Splice[]): string =>
  spliced(text, splices, 'convert: two changes of one part overlap');

const DECLARATIONS: ReadonlySet<string> = new Set(['Default', 'Override']);

/** The content types with one that is declared replaced by another; null where nothing is of it. */
function retyped(types: string, was: string, now: string): string | null {
  const spans = findTagsAmong(types, DECLARATIONS)
    .filter(tag => attr(tag, 'ContentType') === was)
    .flatMap(tag => {
      const span = attrValueSpan(types, tag.start, tag.end, 'ContentType');
      return span ? { at: span[0], end: span[1], insert: now } : [];
    });
  return spans.length === 0 ? null : splice(types, spans);
}

/** Null for a package that does not say it is a template. */
export function asWorkbookFromTemplate(bytes: Uint8Array): Uint8Array | null {
  const pkg = OpcPackage.open(bytes);
  if (!pkg.has(TYPES)) return null;
  const types = partText(pkg, TYPES);
  for (const [template, workbook] of TEMPLATE_TO_WORKBOOK) {
    const text = retyped(types, template, workbook);
    if (text === null) continue;
    put(pkg, TYPES, text);
    return pkg.toBuffer();
  }
  return null;
}

// ---- Without macros -----------------------------------------------------------------------------------------------------------

const REFUSALS = {
  others:
    'This workbook has macro sheets or controls as well as macro code. Saving it without its macros was not asked of Excel for those yet.',
  none: 'This workbook has no macro project to leave out.',
  plain: 'This is not a workbook with macros, so there are none to leave out.',
  shared: "Another part of this workbook shares its macro project's kind of file, which was not asked of Excel yet.",
  groups:
    'This workbook has function groups of its own. Saving it without its macros was not asked of Excel for those yet.',
};

type WithoutMacros = { readonly ok: true; readonly bytes: Uint8Array } | Refusal;

/** What ties a workbook to macro code beside its project. */
const MACRO_KINDS = /\/(?:xlMacrosheet|xlIntlMacrosheet|dialogsheet|activeXControlBinary|control)$/;

export function asWorkbookWithoutMacros(bytes: Uint8Array): WithoutMacros {
  const pkg = OpcPackage.open(bytes);
  const book = mainPart(pkg);
  if (book === null) throw new Error('convert: a package without a workbook');
  const rels = [...readRels(pkg, book)];
  if (rels.some(([, { type }]) => MACRO_KINDS.test(type))) return refused(REFUSALS.others);
  const projects = rels.filter(([, { type, external }]) => type.endsWith('/vbaProject') && !external);
  const types = retyped(partText(pkg, TYPES), MACRO_SHEET, SHEET);
  // A workbook that could have held macros may have none: then only what it calls itself changes.
  if ((projects.length === 0 && types === null) || projects.length > 1) return refused(REFUSALS.none);
  if (types === null) return refused(REFUSALS.plain);
  const text = withoutProjectMarks(partText(pkg, book));
  if (text === null) return refused(REFUSALS.groups);

  const going = new Set(projects.flatMap(([, { target }]) => [...partsOf(pkg, target)]));
  const typeOf = contentTypesOf(pkg);
  if (pkg.names().some(part => !going.has(part) && isProject(typeOf(part)))) return refused(REFUSALS.shared);
  put(pkg, TYPES, withoutKind(typesWith(types, { gone: [...going] })));
  put(pkg, book, text);
  if (projects.length > 0) {
    const list = relsFor(book);
    put(pkg, list, withRelationships(partText(pkg, list), [], new Set(projects.map(([id]) => id))));
  }
  for (const part of going) pkg.remove(part);
  return { ok: true, bytes: pkg.toBuffer() };
}

/** The project, what it points at (its signatures) and the part that says so. */
function partsOf(pkg: OpcPackage, project: string): ReadonlySet<string> {
  const signatures = [...readRels(pkg, project).values()].flatMap(({ target, external }) => (external ? [] : target));
  return new Set([project, ...signatures, relsFor(project)].filter(part => pkg.has(part)));
}

const isProject = (type: string | null): boolean => type?.toLowerCase() === PROJECT.toLowerCase();

/** The content types without the kind of file that macro projects are. */
const withoutKind = (types: string): string =>
  splice(
    types,
    findTags(types, 'Default')
      .filter(tag => isProject(attr(tag, 'ContentType')))
      .map(tag => ({ at: tag.start, end: endOf(types, tag), insert: '' })),
  );

/** The workbook part without the project's id and the empty function groups; null when it has groups of its own. */
function withoutProjectMarks(text: string): string | null {
  const splices: Splice[] = [];
  const version = findTag(text, 'fileVersion');
  if (version) {
    const insert = tagWithAttr(text.slice(version.start, version.end), 'codeName', null, []);
    splices.push({ at: version.start, end: version.end, insert });
  }
  const groups = findTag(text, 'functionGroups');
  if (groups && innerOf(text, groups).trim() !== '') return null;
  if (groups) splices.push({ at: groups.start, end: endOf(text, groups), insert: '' });
  return splice(text, splices);
}
