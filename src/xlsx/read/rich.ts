/**
 * The rich values of a workbook, read and written: its #SPILL! and #CALC! errors and the #VALUE! of a LAMBDA given the
 * wrong count of values. Older readers see #VALUE! in such a cell; its `vm` names the value. Five lists stand behind that
 * number: value records, future records, values, structures and the structures' keys.
 */
import { ARRAY_CELL, ARRAY_RECORD, DECLARATION, MAIN, RICH_DATA, STRICT_REL } from './arrays.ts';
import { partText } from './parts.ts';
import { attr, decodeText, findTag, findTags, items, numberAttr, numberIn, region } from './tags.ts';
import type { NamedPart, PackageRichState, Region, Relationships, RichCode, RichError, RichState } from './types.ts';
import type { PartSource } from './workbook.ts';

export { metadataText } from './arrays.ts';

type RichKind = 'value' | 'structure' | 'types';

export const KINDS: readonly RichKind[] = ['value', 'structure', 'types'];

/** The rich-data parts where a workbook has none. */
export const PARTS: { readonly [kind in RichKind]: string } = {
  value: 'xl/richData/rdrichvalue.xml',
  structure: 'xl/richData/rdrichvaluestructure.xml',
  types: 'xl/richData/rdRichValueTypes.xml',
};

/** The content types of the rich-data parts. */
export const TYPES: { readonly [kind in RichKind]: string } = {
  value: 'application/vnd.ms-excel.rdrichvalue+xml',
  structure: 'application/vnd.ms-excel.rdrichvaluestructure+xml',
  types: 'application/vnd.ms-excel.rdrichvaluetypes+xml',
};

const RICH_RELS = 'http://schemas.microsoft.com/office/2017/06/relationships/';

/** The workbook part's relationships to its rich-data parts. */
export const RELS: { readonly [kind in RichKind]: string } = {
  value: `${RICH_RELS}rdRichValue`,
  structure: `${RICH_RELS}rdRichValueStructure`,
  types: `${RICH_RELS}rdRichValueTypes`,
};

/**
 * The errors Excel keeps only as rich values, with what a structure stores for each: its ERROR.TYPE less one. None is ever
 * written without its rich value.
 */
export const ERROR_TYPE: ReadonlyMap<string, number> = new Map<RichCode, number>([
  ['#SPILL!', 8],
  ['#CONNECT!', 9],
  ['#BLOCKED!', 10],
  ['#UNKNOWN!', 11],
  ['#FIELD!', 12],
  ['#CALC!', 13],
]);

const isRich = (code: string): code is RichCode => ERROR_TYPE.has(code);

/** What Excel keeps for an error that came from elsewhere: read by a formula, or pasted as a value. Null where it keeps none. */
export const richOfCode = (code: string): RichError | null => (isRich(code) ? { err: code, propagated: true } : null);

const ERRORS: ReadonlyMap<string, string> = new Map([
  ['2', '#VALUE!'],
  ...Array.from(ERROR_TYPE, ([code, type]) => [String(type), code] as const),
]);

/** Begins what a written cell's `vm` holds until the workbook's rich values are numbered; `keyOf` follows it. */
export const PLACED = '#rich:';

/** A structure's keys with their types, in order; a value is only read where they are exactly these. */
const STRUCTURE_KEYS = {
  spill: 'colOffset:i errorType:i rwOffset:i subType:i',
  own: 'errorType:i subType:i',
  from: 'errorType:i propagated:b',
  argument: 'errorType:i argument:s subType:i',
} as const;

/** Why values are not written again, to follow "this workbook". */
const NOT_WRITTEN = 'keeps values in its cells of a kind this app does not write again yet';

/** One text per value: two values with the same text are one. '' for none. */
export function keyOf(value: RichError | null | undefined): string {
  if (!value) return '';
  if ('argument' in value) return `${value.err}|${value.sub}|of ${value.argument}`;
  if ('propagated' in value) return `${value.err}|from`;
  if ('rows' in value) return `${value.err}|${value.sub}|${value.rows}|${value.cols}`;
  return `${value.err}|${value.sub}`;
}

type RichTexts = {
  readonly metadata: string | null;
  readonly value: string | null;
  readonly structure: string | null;
  readonly types?: string | null;
  /** How many rich-data parts of other kinds the workbook names. */
  readonly others: number;
};

export function readRich({ metadata, value, structure, others }: RichTexts): RichState {
  const text = metadata ?? '';
  const types = findTags(text, 'metadataType').map(tag => attr(tag, 'name') ?? '');
  const dynamic = types.includes('XLDAPR');
  const richType = types.indexOf('XLRICHVALUE') + 1;
  const structures = structuresIn(structure ?? '');
  const values = items(value ?? '', 'rv').map(rv => ({
    structure: numberAttr(rv.tag, 's') ?? -1,
    fields: items(value ?? '', 'v', rv.start, rv.end).map(v => decodeText((value ?? '').slice(v.start, v.end))),
  }));
  const future = items(text, 'futureMetadata').find(({ tag }) => attr(tag, 'name') === 'XLRICHVALUE');
  const futures = blocksIn(text, future ?? null).map(({ start, end }) =>
    numberAttr(findTag(text, 'rvb', start, end), 'i'),
  );

  const byVm = new Map<number, RichError | null>();
  const names = new Map<number, string>();
  /** What a value says under a key; a linked one says no more than which other value has it all. */
  const saidBy = (at: number, key: string): string | null => {
    const found = values[at];
    const place = structures[found?.structure ?? -1]?.names.indexOf(key) ?? -1;
    return found?.fields[place] ?? null;
  };
  const records = blocksIn(text, region(text, 'valueMetadata'));
  for (const [at, { start, end }] of records.entries()) {
    const record = findTag(text, 'rc', start, end);
    const named =
      richType !== 0 && numberAttr(record, 't') === richType ? futures[numberAttr(record, 'v') ?? -1] : null;
    const found = values[named ?? -1];
    byVm.set(at + 1, found === undefined ? null : errorIn(found.fields, structures[found.structure]));
    const name = saidBy(numberIn(saidBy(named ?? -1, '%cvi')) ?? named ?? -1, '_DisplayString');
    if (name) names.set(at + 1, name);
  }

  const strange =
    others > 0 ||
    types.some(name => name !== 'XLDAPR' && name !== 'XLRICHVALUE') ||
    [...byVm.values()].includes(null) ||
    (dynamic &&
      !(text.includes(ARRAY_RECORD) && text.includes(ARRAY_CELL) && findTags(text, 'cellMetadata').length === 1)) ||
    (records.length > 0 && (value === null || structure === null));
  return { byVm, names, dynamic, count: records.length, why: strange ? NOT_WRITTEN : null };
}

const blocksIn = (text: string, list: Region | null): Region[] =>
  list === null || list.start === list.end ? [] : items(text, 'bk', list.start, list.end);

type Structure = { readonly type: string | null; readonly names: readonly string[]; readonly keys: string };

const structuresIn = (text: string): Structure[] =>
  items(text, 's').map(({ tag, start, end }) => {
    const keys = start === end ? [] : findTags(text, 'k', start, end);
    return {
      type: attr(tag, 't'),
      names: keys.map(key => attr(key, 'n') ?? ''),
      keys: keys.map(key => `${attr(key, 'n')}:${attr(key, 't') ?? 'i'}`).join(' '),
    };
  });

function errorIn(fields: readonly string[], structure: Structure | undefined): RichError | null {
  if (structure?.type !== '_error') return null;
  const err = ERRORS.get(fields[structure.names.indexOf('errorType')] ?? '');
  const whole = (at: number): number => numberIn(fields[at]) ?? 0;
  switch (structure.keys) {
    case STRUCTURE_KEYS.argument:
      return err === '#VALUE!' && /^\d+$/.test(fields[1] ?? '')
        ? { err, sub: whole(2), argument: fields[1] as string }
        : null;
    case STRUCTURE_KEYS.spill:
      return err === '#SPILL!' ? { err, sub: whole(3), rows: whole(2), cols: whole(0) } : null;
    case STRUCTURE_KEYS.own:
      return err === '#CALC!' ? { err, sub: whole(1) } : null;
    case STRUCTURE_KEYS.from:
      return err !== undefined && fields[1] === '1' ? richOfCode(err) : null;
    default:
      return null;
  }
}

const OTHER_KINDS = /\/(?:rdRichValue|rdArray|rdSupportingPropertyBag|richValueRel|rdRichValueWebImage)/i;

/** A workbook's rich values from its parts, each the first of its kind that the workbook part names. */
export function fromPackage(pkg: PartSource, relationships: Relationships, metadataType: string): PackageRichState {
  const partOf = (type: string): NamedPart | null => {
    for (const [rid, rel] of relationships) if (rel.type === type && !rel.external) return { rid, part: rel.target };
    return null;
  };
  const textOfPart = (named: NamedPart | null): string | null =>
    named !== null && pkg.has(named.part) ? partText(pkg, named.part) : null;
  const strict = partOf(STRICT_REL);
  const meta = partOf(metadataType) ?? strict;
  const parts = { value: partOf(RELS.value), structure: partOf(RELS.structure), types: partOf(RELS.types) };
  const known = new Set(Object.values(RELS));
  const read = readRich({
    metadata: textOfPart(meta),
    value: textOfPart(parts.value),
    structure: textOfPart(parts.structure),
    types: textOfPart(parts.types),
    others: [...relationships.values()].filter(rel => OTHER_KINDS.test(rel.type) && !known.has(rel.type)).length,
  });
  // What is written is the usual dialect's, which nobody has seen Excel take beside the strict one.
  return { ...read, why: strict === null ? read.why : NOT_WRITTEN, meta, parts };
}

// ---- Written ----------------------------------------------------------------------------------------------------------

type CanonicalValues = {
  /** Each distinct value at its first place. */
  readonly list: readonly RichError[];
  /** From a value's identity to its number, from 1: what a cell's `vm` says. */
  readonly index: ReadonlyMap<string, number>;
};

/** Numbers the values that cells keep, given in the order the cells stand. */
export function canonical(values: readonly RichError[]): CanonicalValues {
  const list: RichError[] = [];
  const index = new Map<string, number>();
  for (const value of values) {
    const key = keyOf(value);
    if (!index.has(key)) index.set(key, list.push(value));
  }
  return { list, index };
}

/** One value of the rich-value part; `s` is the place of its structure. */
function richValueRecord(s: number, fields: readonly (string | number)[]): string {
  return `<rv s="${s}">${fields.map(field => `<v>${field}</v>`).join('')}</rv>`;
}

/** The three rich-data parts for the distinct values in the order of their numbers. */
export function richTexts(list: readonly RichError[]): { readonly [kind in RichKind]: string } {
  const structures: string[] = [];
  const records = list.map(value => {
    const { keys, fields } = recordOf(value);
    if (!structures.includes(keys)) structures.push(keys);
    return richValueRecord(structures.indexOf(keys), fields);
  });
  return {
    value: `${DECLARATION}<rvData xmlns="${RICH_DATA}" count="${list.length}">${records.join('')}</rvData>`,
    structure:
      `${DECLARATION}<rvStructures xmlns="${RICH_DATA}" count="${structures.length}">` +
      `${structures.map(structureXml).join('')}</rvStructures>`,
    types: TYPES_XML,
  };
}

function recordOf(value: RichError): { readonly keys: string; readonly fields: readonly (string | number)[] } {
  const error = ERROR_TYPE.get(value.err) ?? 2;
  if ('propagated' in value) return { keys: STRUCTURE_KEYS.from, fields: [error, 1] };
  if ('argument' in value) return { keys: STRUCTURE_KEYS.argument, fields: [error, value.argument, value.sub] };
  if ('rows' in value) return { keys: STRUCTURE_KEYS.spill, fields: [value.cols, error, value.rows, value.sub] };
  return { keys: STRUCTURE_KEYS.own, fields: [error, value.sub] };
}

function structureXml(keys: string): string {
  const each = keys.split(' ').map(key => `<k n="${key.slice(0, -2)}" t="${key.slice(-1)}"/>`);
  return `<s t="_error">${each.join('')}</s>`;
}

const typeKey = (name: string, ...flags: readonly string[]): string =>
  `<key name="${name}">${flags.map(flag => `<flag name="${flag}" value="1"/>`).join('')}</key>`;

const COMPARED = 'ExcludeFromCalcComparison';

/** The types part, the same in every workbook. */
const TYPES_XML =
  `${DECLARATION}<rvTypesInfo xmlns="${RICH_DATA}2" ` +
  `xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006" mc:Ignorable="x" xmlns:x="${MAIN}">` +
  `<global><keyFlags>${typeKey('_Self', 'ExcludeFromFile', COMPARED)}` +
  [
    '_DisplayString',
    '_Flags',
    '_Format',
    '_SubLabel',
    '_Attribution',
    '_Icon',
    '_Display',
    '_CanonicalPropertyNames',
    '_ClassificationId',
  ]
    .map(name => typeKey(name, COMPARED))
    .join('') +
  '</keyFlags></global></rvTypesInfo>';
