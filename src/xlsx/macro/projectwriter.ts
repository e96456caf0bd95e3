/**
 * Puts one module's code into a macro project. Every stream but those named here stays as it came; what Excel compiled is
 * left out, so that it compiles every module again from its source. What was written is read back before it is answered.
 */

import { writeCompound } from '../files/compound.ts';
import type { CompoundEntry, CompoundFile, CompoundNode } from '../files/types.ts';
import type { Refusal } from '../numbers/refusal.ts';
import { bytesIn, textIn, wideBytes, wideText } from './codepages.ts';
import { compress, decompress, joined } from './container.ts';
import { isAttribute, proceduresOf } from './modulecode.ts';
import { compoundOf, type DirRecord, dirRecords, RECORD, readProject, vbaStorage } from './project.ts';
import type { MacroModule, MacroProject, ModuleCode } from './types.ts';

/** The stream of compiled state of a project that was never compiled: no version's own. */
export const STUB: Uint8Array = Uint8Array.of(0xcc, 0x61, 0xff, 0xff, 0x00, 0x00, 0x00);

type WrittenProject = { readonly ok: true; readonly bytes: Uint8Array } | Refusal;

const STORAGE = 1;
const STREAM = 2;
/** Storages within each other; a project has one level. */
const DEEPEST = 8;

/** Thrown with the sentence that says why a project is not written. */
class Unwritable extends Error {}

/**
 * Typed `never`, so a call can stand where a value is needed, as in `file.streamOf(entry) ??
 * refuse(NO_PROJECT)`. The throw is turned into an answer in withModule.
 */
const refuse = (why: string): never => {
  throw new Unwritable(why);
};

const NO_PROJECT = 'Its macro project is not one this app can write.';
const NO_LIST = "Its macro project's list of modules is not one this app can write.";

/**
 * The reading made before the change is kept and used twice: projectWith takes the lock, the code
 * page and the modules from it, and check compares the written bytes with it. The bytes given are
 * not written to; the answer is a new array.
 */
export function withModule(bytes: Uint8Array, module: ModuleCode): WrittenProject {
  const project = readProject(bytes);
  if (!project.ok) return project;
  try {
    const written = projectWith(bytes, project, module);
    check(written, project, module);
    return { ok: true, bytes: written };
  } catch (problem) {
    // Only the sentences thrown on purpose become a refusal. Any other error goes on to the
    // caller, so that a mistake in the program is not shown as a property of the workbook.
    if (problem instanceof Unwritable) return { ok: false, why: problem.message };
    throw problem;
  }
}

function projectWith(bytes: Uint8Array, project: MacroProject, { name, code }: ModuleCode): Uint8Array {
  if (project.locked) refuse('Its macros are locked with a password, so their code is not changed here.');
  const file = compoundOf(bytes)!;
  const vba = vbaStorage(file);
  const around = file.childrenOf(file.root);
  // The root's entries are written back below as plain streams, all but the VBA storage. Another
  // storage there would lose what is in it, so it stops the writing here.
  if (around.some(entry => entry.type === STORAGE && entry.name.toLowerCase() !== 'vba')) {
    refuse('Its macros have forms, which are not written here yet, so their code is not changed here.');
  }
  // The storage must stand directly under the root: its new kids are put in where `entry === vba`
  // in the map over the root's entries, and one found deeper would never meet that test.
  if (vba === null || !around.includes(vba)) return refuse(NO_PROJECT);

  const known = moduleNamed(project, name);
  if (known && known.kind !== 'standard') {
    refuse(
      `${known.name} is not a module of code of its own (it is a sheet's, the workbook's or a class), so its code is not changed here yet.`,
    );
  }
  // Names are matched without regard to case, and the stored spelling wins. Code sent for
  // "module1" goes into "Module1", so that the VB_Name line agrees with the list, which is not
  // renamed.
  const stored = known?.name ?? name;
  const source = packed(sourceOf(stored, code, known), project.codePage);

  const streams = file.childrenOf(vba).filter(({ type }) => type === STREAM);
  const dirEntry = streams.find(entry => entry.name.toLowerCase() === 'dir')!;
  const dir = decompress(file.streamOf(dirEntry)!);
  // The answer carries the stream's name beside the new list, because a module's stream may be
  // called something else than the module. A new module's stream takes its name.
  const changed = known ? moduleReplaced(dir, stored, project.codePage) : moduleAdded(dir, stored, project.codePage);

  const isSource = (entry: CompoundEntry): boolean => entry.name.toLowerCase() === changed.stream.toLowerCase();
  const kids = nodesOf(file, vba, 1)
    .filter(node => !/^__SRP_[0-9]+$/i.test(node.name))
    .map((node): CompoundNode => {
      if (node.data === undefined) return node;
      const entry = streams.find(one => one.name === node.name);
      if (entry === dirEntry) return { name: node.name, data: compress(changed.dir) };
      // The stream holds nothing but the packed source from now on, beginning at its first byte.
      // This belongs together with the offset of zero in the list; one without the other would
      // make the module unreadable.
      if (entry !== undefined && isSource(entry)) return { name: node.name, data: source };
      return node.name === '_VBA_PROJECT' ? { name: node.name, data: STUB } : node;
    });
  // A stream of that name may be there already without a module in the list. The map above has
  // then replaced it, and a second of the same name must not be added.
  if (!streams.some(isSource)) kids.push({ name: changed.stream, data: source });

  // A module that is already known is named in these streams, so they are copied byte for byte.
  // Only a new one is entered in PROJECT and PROJECTwm.
  const root = around.map((entry): CompoundNode => {
    if (entry === vba) return { name: entry.name, kids };
    const data = dataOf(file, entry);
    if (known) return { name: entry.name, data };
    if (entry.name === 'PROJECT') return { name: entry.name, data: described(data, stored, project.codePage) };
    return { name: entry.name, data: entry.name === 'PROJECTwm' ? wideNamed(data, stored, project.codePage) : data };
  });
  // A new module has to be entered in PROJECT, so a project without that stream is refused. A
  // missing PROJECTwm is let pass.
  if (!known && !around.some(({ type, name: own }) => type === STREAM && own === 'PROJECT')) refuse(NO_DESCRIPTION);
  return writeCompound({ name: file.root.name, kids: root });
}

const moduleNamed = ({ modules }: MacroProject, name: string): MacroModule | undefined =>
  modules.find(module => module.name.toLowerCase() === name.toLowerCase());

function dataOf(file: CompoundFile, entry: CompoundEntry): Uint8Array {
  return file.streamOf(entry) ?? refuse(NO_PROJECT);
}

function nodesOf(file: CompoundFile, storage: CompoundEntry, depth: number): CompoundNode[] {
  // The first call comes with depth 1, so eight levels are read and a ninth refuses, which bounds
  // the recursion whatever the file says.
  if (depth > DEEPEST) refuse(NO_PROJECT);
  return file.childrenOf(storage).map(entry => {
    if (entry.type === STORAGE) return { name: entry.name, kids: nodesOf(file, entry, depth + 1) };
    return { name: entry.name, data: dataOf(file, entry) };
  });
}

// ---- The source -------------------------------------------------------------------------------------------------------

const withBreaks = (code: string): string => code.replace(/\r?\n/g, '\r\n');

/**
 * A module as it is stored. The Attribute lines of the one it replaces go with it: a macro's shortcut and its description
 * stand in such lines, under the macro's heading.
 */
function sourceOf(name: string, code: string, known: MacroModule | undefined): string {
  // The breaks are made alike first, because withAttributes splits at CRLF alone. A break that is
  // CRLF already is matched whole and not doubled.
  const lines = withBreaks(code);
  const { module, ofProcedures } = attributesOf(known);
  const whole = ofProcedures.size === 0 ? lines : withAttributes(lines, ofProcedures);
  // The name line is written anew and stands first; attributesOf leaves the old one out. For a new
  // Module1 with the code "Sub A()\nEnd Sub", the result is the VB_Name line, `Sub A()` and `End
  // Sub`, each ended by CRLF.
  const head = [`Attribute VB_Name = "${name}"`, ...module].join('\r\n');
  return `${head}\r\n${whole}${whole.endsWith('\r\n') ? '' : '\r\n'}`;
}

type Attributes = {
  readonly module: readonly string[];
  /** By the procedure's name in lower case. */
  readonly ofProcedures: ReadonlyMap<string, readonly string[]>;
};

function attributesOf(known: MacroModule | undefined): Attributes {
  const module: string[] = [];
  const ofProcedures = new Map<string, string[]>();
  // Counts the procedures of each name: all start at 0 here, and the next line adds one for each.
  // A Property Get and its Let share a name and come to 2, which the test below does not accept as
  // an owner.
  const names = new Map((known?.procedures ?? []).map(({ name }) => [name.toLowerCase(), 0]));
  for (const { name } of known?.procedures ?? []) names.set(name.toLowerCase(), names.get(name.toLowerCase())! + 1);
  for (const line of (known?.source ?? '').split(/\r\n|\n|\r/)) {
    if (!isAttribute(line)) continue;
    // The owner is the word before the dot. `Attribute Run.VB_Description = "x"` gives "run";
    // `Attribute VB_Name = "Module1"` has no dot after its first word, gives undefined and so
    // belongs to the module.
    const owner = /^Attribute\s+([^\s.=]+)\./i.exec(line)?.[1]?.toLowerCase();
    if (owner === undefined) {
      if (!/^Attribute\s+VB_Name\s*=/i.test(line)) module.push(line);
      continue;
    }
    // One of a variable, or of one of several procedures of a name: where it goes cannot be told.
    if (names.get(owner) !== 1) {
      refuse(`${known!.name} has attributes this app does not write yet, so its code is not changed here.`);
    }
    const lines = ofProcedures.get(owner);
    if (lines === undefined) ofProcedures.set(owner, [line]);
    else lines.push(line);
  }
  return { module, ofProcedures };
}

/**
 * Sets each procedure's lines directly under its heading in the new code. Lines whose procedure is
 * no longer in the code are never looked up, and so go with it.
 */
function withAttributes(code: string, attributes: ReadonlyMap<string, readonly string[]>): string {
  const after = new Map<number, readonly string[]>();
  const met = new Set<string>();
  for (const { name, head } of proceduresOf(code).procs) {
    const key = name.toLowerCase();
    const lines = attributes.get(key);
    // Only the first procedure of a name gets the lines, so code that has the name twice does not
    // store them twice.
    if (lines !== undefined && !met.has(key)) after.set(head, lines);
    met.add(key);
  }
  // `head` serves as an index into these lines, so this split has to count lines the way
  // proceduresOf does.
  return code
    .split('\r\n')
    .flatMap((line, at) => [line, ...(after.get(at) ?? [])])
    .join('\r\n');
}

function packed(source: string, codePage: number): Uint8Array {
  const bytes =
    bytesIn(source, codePage) ??
    refuse(
      "The code has a letter this workbook's macros cannot hold (they are kept in its code page), so it is not written.",
    );
  try {
    return compress(bytes);
  } catch {
    return refuse('The code could not be written in the way a macro project keeps it.');
  }
}

// ---- The list of modules ----------------------------------------------------------------------------------------------

type ChangedList = { readonly dir: Uint8Array; readonly stream: string };

/** The list with the module's source at the beginning of its stream. */
function moduleReplaced(list: Uint8Array, name: string, codePage: number): ChangedList {
  // A copy, because the offset is overwritten in place further down.
  const dir = list.slice();
  for (const records of modulesOf(dirRecords(dir))) {
    const dataIn = (id: number): Uint8Array | undefined => records.findLast(record => record.id === id)?.data;
    const wordsIn = (narrow: number, wide: number): string | null => {
      // The wide spelling is preferred, as it does not depend on the code page. The test is for
      // the record's presence: an empty wide one still counts.
      const [long, short] = [dataIn(wide), dataIn(narrow)];
      return long ? wideText(long) : short ? textIn(short, codePage) : null;
    };
    if (wordsIn(RECORD.name, RECORD.wideName)?.toLowerCase() !== name.toLowerCase()) continue;
    const stream = wordsIn(RECORD.streamName, RECORD.wideStreamName);
    const offset = dataIn(RECORD.offset);
    if (stream === null || offset === undefined) break;
    // Writes through to `dir`, which needs each record's data to be a view into it and not a copy.
    // An offset of 812, stored as 2C 03 00 00, becomes four zeros; the length stays, so no other
    // record moves.
    offset.fill(0, 0, 4);
    return { dir, stream };
  }
  return refuse(NO_LIST);
}

/** Each module's records. */
function modulesOf(records: readonly DirRecord[]): DirRecord[][] {
  // A group opens at a name record and closes at the module's end record. Records before the first
  // name are passed over, and a group that is never closed is not answered.
  const modules: DirRecord[][] = [];
  let open: DirRecord[] | null = null;
  for (const record of records) {
    if (record.id === RECORD.name) open = [];
    open?.push(record);
    if (record.id !== RECORD.moduleEnd || open === null) continue;
    modules.push(open);
    open = null;
  }
  return modules;
}

function moduleAdded(list: Uint8Array, name: string, codePage: number): ChangedList {
  const records = dirRecords(list);
  const count = records.find(({ id }) => id === RECORD.modules);
  const end = records.find(({ id }) => id === RECORD.end);
  if (count === undefined || count.data.length < 2 || end === undefined) return refuse(NO_LIST);
  const [narrow, wide, none] = [nameBytes(name, codePage), wideBytes(name), new Uint8Array(0)];
  const added = joined([
    record(RECORD.name, narrow),
    record(RECORD.wideName, wide),
    record(RECORD.streamName, narrow),
    record(RECORD.wideStreamName, wide),
    record(RECORD.docString, none),
    record(RECORD.wideDocString, none),
    record(RECORD.offset, new Uint8Array(4)),
    record(RECORD.helpContext, new Uint8Array(4)),
    record(RECORD.cookie, Uint8Array.of(0xff, 0xff)),
    record(RECORD.standard, none),
    record(RECORD.moduleEnd, none),
  ]);
  // The new records go in just before the end record. Bytes ahead of that place do not move, which
  // lets `count.at`, found in the old list, be used on the new one.
  const dir = joined([list.subarray(0, end.at), added, list.subarray(end.at)]);
  const view = new DataView(dir.buffer);
  // The count follows the record's six bytes of id and length, low byte first: 3 modules, 03 00,
  // become 04 00.
  view.setUint16(count.at + 6, view.getUint16(count.at + 6, true) + 1, true);
  return { dir, stream: name };
}

const nameBytes = (name: string, codePage: number): Uint8Array => bytesIn(name, codePage) ?? refuse(NO_LIST);

/**
 * Two bytes of id, four of length, then the data, with numbers low byte first. Data of two bytes
 * makes a record of eight with the length 02 00 00 00; empty data makes one of six.
 */
function record(id: number, data: Uint8Array): Uint8Array {
  const bytes = new Uint8Array(6 + data.length);
  const view = new DataView(bytes.buffer);
  view.setUint16(0, id, true);
  view.setUint32(2, data.length, true);
  bytes.set(data, 6);
  return bytes;
}

// ---- The project's own description ------------------------------------------------------------------------------------

const NO_DESCRIPTION = "Its macro project's own description is not one this app can write.";
const MODULE_LINE = /^(?:Document|Module|Class|BaseClass|Package)=/;

/** The description with a new module in it. Its bytes are taken one by one, so that all others come back as they were. */
function described(data: Uint8Array, name: string, codePage: number): Uint8Array {
  // The name is encoded first and then spread out byte by byte like the description itself, so
  // that both can be joined as one text and turned back together.
  const narrow = oneByOne(nameBytes(name, codePage));
  const lines = oneByOne(data).split('\r\n');
  const last = lines.findLastIndex(line => MODULE_LINE.test(line));
  if (last < 0) refuse(NO_DESCRIPTION);
  lines.splice(last + 1, 0, `Module=${narrow}`);
  // Looked up after the line above was put in, so the index already allows for it. A description
  // without this section is left without one.
  const section = lines.indexOf('[Workspace]');
  if (section >= 0) {
    // The section ends at an empty line, at the next heading or with the text. Text that ends in
    // CRLF splits into a last empty line, so the new entry goes before it and the final break
    // stays.
    const end = lines.findIndex((line, at) => at > section && (line === '' || line.startsWith('[')));
    lines.splice(end < 0 ? lines.length : end, 0, `${narrow}=0, 0, 0, 0, C`);
  }
  const text = lines.join('\r\n');
  return Uint8Array.from({ length: text.length }, (_, at) => text.charCodeAt(at));
}

/**
 * Each byte becomes the character of the same number, 0x80 becoming U+0080, so charCodeAt gives it
 * back exactly. Decoding by a code page would not promise that.
 */
function oneByOne(bytes: Uint8Array): string {
  let text = '';
  for (const byte of bytes) text += String.fromCharCode(byte);
  return text;
}

/** The names in both spellings, with the new one before their end. */
function wideNamed(data: Uint8Array, name: string, codePage: number): Uint8Array {
  // Without the two closing bytes there is no end to put the name before, so such a stream is kept
  // as it is.
  if (data.length < 2) return data;
  const zeros = new Uint8Array(4);
  // The old end is cut off and written again after the new name. For "M" this adds 4D 00, then 4D
  // 00 00 00, then the closing 00 00.
  return joined([data.subarray(0, -2), nameBytes(name, codePage), zeros.subarray(3), wideBytes(name), zeros]);
}

// ---- Reading back -----------------------------------------------------------------------------------------------------

function check(bytes: Uint8Array, before: MacroProject, { name, code }: ModuleCode): void {
  const after = readProject(bytes);
  if (!after.ok) throw new Unwritable(`The macro project written could not be read back: ${after.why}`);
  const wanted = withBreaks(code);
  // One final break is left out of the comparison, so "A" and "A\r\n" are both expected back as
  // "A". A module that is not found gives undefined and is refused as well.
  if (moduleNamed(after, name)?.code !== (wanted.endsWith('\r\n') ? wanted.slice(0, -2) : wanted)) {
    refuse('The macro project written did not read back with the code given.');
  }
  const known = moduleNamed(before, name);
  const now = new Map(after.modules.map(module => [module.name, module.source]));
  for (const module of before.modules) {
    // The replaced module is skipped, since its source is meant to differ. The others are compared
    // with their attribute lines, and one that has vanished fails here too.
    if (module === known || now.get(module.name) === module.source) continue;
    refuse(`The macro project written did not keep ${module.name} as it was.`);
  }
  // The loop above sees only modules that were there before; the count also catches one too many.
  if (after.modules.length !== before.modules.length + (known ? 0 : 1)) {
    refuse('The macro project written does not have the modules it should.');
  }
}
