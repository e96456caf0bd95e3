/**
 * A workbook's macro project (MS-OVBA): a compound file with a text that names its modules, a list of them with the
 * stream each is kept in, and those streams. Nothing but the source is read; what Excel compiled from it is its own.
 *
 * The project is a stranger's. Its modules may not unpack to more than `MOST_CODE` together, however many of them name
 * one stream.
 */

import { isCompound, readCompound } from '../files/compound.ts';
import type { CompoundEntry, CompoundFile } from '../files/types.ts';
import { type Refusal, refused } from '../numbers/refusal.ts';
import { textIn, wideText } from './codepages.ts';
import { type Allowance, decompress, TooLong } from './container.ts';
import { type ProcedurePlace, proceduresOf, shownCode } from './modulecode.ts';
import type { MacroItem, MacroModule, MacroProject, ModuleKind } from './types.ts';

export { textIn } from './codepages.ts';
export { proceduresOf, shownCode } from './modulecode.ts';

/** Bytes of all modules and of their list, unpacked. */
const MOST_CODE = 4 * 1024 * 1024;

/**
 * What an entry of the compound file is: a storage holds other entries, a stream holds bytes.
 */
const STORAGE = 1;
const STREAM = 2;

/** The records of the list of modules that are read or written here. */
export const RECORD = {
  codePage: 0x0003,
  version: 0x0009,
  modules: 0x000f,
  end: 0x0010,
  name: 0x0019,
  streamName: 0x001a,
  docString: 0x001c,
  helpContext: 0x001e,
  standard: 0x0021,
  other: 0x0022,
  moduleEnd: 0x002b,
  cookie: 0x002c,
  offset: 0x0031,
  wideStreamName: 0x0032,
  wideName: 0x0047,
  wideDocString: 0x0048,
} as const;

/**
 * The data is a view into the unpacked list and not a copy. It begins six bytes after at, past the
 * id and the size.
 */
export type DirRecord = {
  readonly id: number;
  readonly data: Uint8Array;
  /** Where its id stands. */
  readonly at: number;
};

const UNREADABLE = 'Its macro project is not a file this app can read.';
const NO_LIST = 'Its macro project has no list of its modules.';
const BAD_LIST = "Its macro project's list of modules cannot be read.";
const TOO_LONG = 'Its macros are longer than this app reads.';

/**
 * Whatever goes wrong with the bytes comes back as a refusal, and one module that cannot be read
 * refuses the whole project. A locked project is read as fully as an open one, since its macros
 * are still listed; its text is held back at the very end.
 */
export function readProject(bytes: Uint8Array | null | undefined): MacroProject | Refusal {
  const file = compoundOf(bytes);
  if (file === null) return refused(UNREADABLE);
  const storage = vbaStorage(file);
  const streams = new Map<string, CompoundEntry>();
  // Without a VBA storage there are no streams, so dir is not found below and the answer is that
  // the list is missing. Of two streams with the same name the first counts.
  for (const entry of storage === null ? [] : file.childrenOf(storage)) {
    const name = entry.name.toLowerCase();
    if (entry.type === STREAM && !streams.has(name)) streams.set(name, entry);
  }
  const read = streamsOf(file, streams);
  const packedList = read('dir');
  if (packedList === null) return refused(NO_LIST);

  // This one object is handed to the unpacking of the list and then of the modules, so they draw
  // on the same count. A new one for each module would let the total grow with their number.
  const allowance = { left: MOST_CODE };
  let records: readonly DirRecord[];
  try {
    records = dirRecords(decompress(packedList, 0, allowance));
  } catch (error) {
    return refused(error instanceof TooLong ? TOO_LONG : BAD_LIST);
  }
  const dataOf = (id: number): Uint8Array | undefined => records.find(record => record.id === id)?.data;
  const page = dataOf(RECORD.codePage);
  // Two bytes, the low one first: e4 04 is 0x04e4, or 1252. That is also the page taken when the
  // record is missing or too short.
  const codePage = page === undefined || page.length < 2 ? 1252 : page[0]! | (page[1]! << 8);
  // When the text is missing or its page is not read, there are no words: the kinds then come from
  // the list's own marks, and the project counts as locked.
  const words = textIn(file.streamNamed('PROJECT') ?? new Uint8Array(0), codePage) ?? '';
  const kinds = kindsIn(words);
  const locked = !mayBeViewed(words);

  const listed = modulesIn(records, codePage);
  if (listed === null) return refused(BAD_LIST);
  const twice = sharedName(listed);
  if (twice !== null) {
    return refused(
      `Its macro project has two modules called ${twice}, so this app cannot tell which of them is meant.`,
    );
  }
  const modules: ModuleRead[] = [];
  for (const module of listed) {
    const found = readModule(module, codePage, kinds, read, allowance);
    // A refusal has ok and a module has not, which is how the two are told apart.
    if ('ok' in found) return found;
    modules.push(found);
  }
  // Worked out before the modules are cut down, because it needs isPrivate and ends, which the
  // answer leaves out.
  const macros = macrosOf(modules);
  return {
    ok: true,
    codePage,
    locked,
    modules: modules.map(module => (locked ? withheld(module) : shown(module))),
    macros: locked ? macros.map(({ module, name, label }) => ({ module, name, label })) : macros,
  };
}

export function compoundOf(bytes: Uint8Array | null | undefined): CompoundFile | null {
  // The compound reader may throw on damaged bytes; that and bytes of another kind both give null,
  // so a caller has one case to handle.
  try {
    return isCompound(bytes) ? readCompound(bytes) : null;
  } catch {
    return null;
  }
}

export const vbaStorage = (file: CompoundFile): CompoundEntry | null =>
  file.entries.find(({ type, name }) => type === STORAGE && name.toLowerCase() === 'vba') ?? null;

/** Streams by their names in lower case, each read once however often it is named. */
function streamsOf(
  file: CompoundFile,
  streams: ReadonlyMap<string, CompoundEntry>,
): (name: string) => Uint8Array | null {
  const held = new Map<string, Uint8Array | null>();
  return name => {
    const key = name.toLowerCase();
    const entry = streams.get(key);
    if (entry === undefined) return null;
    // Asked with has, since a stream that came out as null is remembered too. Modules that name
    // the same stream share the same bytes.
    if (!held.has(key)) held.set(key, file.streamOf(entry));
    return held.get(key)!;
  };
}

/** Throws for a record that runs past the stream. */
export function dirRecords(bytes: Uint8Array): DirRecord[] {
  // The offset matters, as the bytes may be a view into a larger buffer.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const records: DirRecord[] = [];
  // A record is two bytes of id, four of size and then its data, so one at 0 with 4 bytes of data
  // puts the next at 10. Fewer than six bytes left at the end are passed over.
  for (let at = 0; at + 6 <= bytes.length; ) {
    const id = view.getUint16(at, true);
    // The version's size is a reserved word.
    const size = id === RECORD.version ? 6 : view.getUint32(at + 2, true);
    // Checked before the cut, because subarray would quietly give a shorter piece.
    if (at + 6 + size > bytes.length) throw new Error('dirRecords: a record runs past the stream');
    records.push({ id, data: bytes.subarray(at + 6, at + 6 + size), at });
    if (id === RECORD.end) break;
    at += 6 + size;
  }
  return records;
}

type ListedModule = { name: string; stream: string | null; offset: number; isStandard: boolean };

/** The modules of the list; null for one whose place cannot be read. */
function modulesIn(records: readonly DirRecord[], codePage: number): ListedModule[] | null {
  // A name record opens a module and an end record closes it. What comes before the first name
  // belongs to the project and is passed over, and a module without its end is not listed.
  const modules: ListedModule[] = [];
  let module: ListedModule | null = null;
  for (const { id, data } of records) {
    if (id === RECORD.name) {
      module = { name: textIn(data, codePage) ?? '', stream: null, offset: 0, isStandard: true };
      continue;
    }
    if (module === null) continue;
    // A name may come twice, in the code page and in wide letters. The later record replaces the
    // earlier, for the stream's name as well.
    if (id === RECORD.wideName) module.name = wideText(data);
    else if (id === RECORD.streamName) module.stream = textIn(data, codePage);
    else if (id === RECORD.wideStreamName) module.stream = wideText(data);
    else if (id === RECORD.offset) {
      if (data.length < 4) return null;
      // Where the packed source begins in the module's stream, low byte first. What stands before
      // it is not unpacked.
      module.offset = new DataView(data.buffer, data.byteOffset, 4).getUint32(0, true);
    } else if (id === RECORD.standard || id === RECORD.other) module.isStandard = id === RECORD.standard;
    else if (id === RECORD.moduleEnd) {
      modules.push(module);
      module = null;
    }
  }
  return modules;
}

/** The first name that an earlier module has too; Excel gives none twice. */
function sharedName(modules: readonly ListedModule[]): string | null {
  const names = new Set<string>();
  // The size is read before the name is added, so the two are equal when adding changed nothing.
  // After Module1, adding MODULE1 leaves 1 and 1, and MODULE1 is the answer.
  return modules.find(({ name }) => names.size === names.add(name.toLowerCase()).size)?.name ?? null;
}

/**
 * A module as it is used in here, with what macrosOf needs to choose from it; shown and withheld
 * turn it into what is given out.
 */
type ModuleRead = Omit<MacroModule, 'procedures'> & {
  readonly procedures: readonly ProcedurePlace[];
  readonly isPrivate: boolean;
};

function readModule(
  { name, stream, offset, isStandard }: ListedModule,
  codePage: number,
  kinds: ReadonlyMap<string, ModuleKind>,
  read: (name: string) => Uint8Array | null,
  allowance: Allowance,
): ModuleRead | Refusal {
  const called = name === '' ? 'Its macro module without a name' : `Its macro module ${name}`;
  const packed = stream === null ? null : read(stream);
  if (packed === null) return refused(`${called} is missing.`);
  let bytes: Uint8Array;
  try {
    bytes = decompress(packed, offset, allowance);
  } catch (error) {
    // Running out of the shared allowance is told apart from damage, as the module that meets the
    // limit need not be a broken one.
    return refused(error instanceof TooLong ? TOO_LONG : `${called} cannot be read.`);
  }
  const source = textIn(bytes, codePage);
  if (source === null) return refused('Its macros are written in a code page this app does not read.');
  const code = shownCode(source);
  const { procs, privateModule } = proceduresOf(code);
  // The project's text knows more kinds than the list, which tells standard modules from the
  // others, so it goes first. The name must match it to the letter, capitals included.
  const kind = kinds.get(name) ?? (isStandard ? 'standard' : 'class');
  return { name, kind, source, code, procedures: procs, isPrivate: privateModule };
}

const shown = ({ name, kind, source, code, procedures }: ModuleRead): MacroModule => ({
  name,
  kind,
  source,
  code,
  procedures: procedures.map(({ head: _, ends: _ends, ...procedure }) => procedure),
});

/**
 * The fields are picked by name and not taken away, so one added to procedures later stays out of
 * a locked project until it is put here. The lines are left out along with the code.
 */
const withheld = ({ name, kind, procedures }: ModuleRead): MacroModule => ({
  name,
  kind,
  source: null,
  code: null,
  procedures: procedures.map(({ name, kind, private: isPrivate, takes }) => ({
    name,
    kind,
    private: isPrivate,
    takes,
  })),
});

const KINDS: ReadonlyMap<string, ModuleKind> = new Map([
  ['Module', 'standard'],
  ['Document', 'document'],
  ['Class', 'class'],
  ['BaseClass', 'form'],
]);

/** What the project's own text says each module is. */
export function kindsIn(text: string): Map<string, ModuleKind> {
  const kinds = new Map<string, ModuleKind>();
  for (const line of text.split(/\r?\n/)) {
    // The sections in brackets have lines of the same form about other things, so the reading
    // stops at the first.
    if (line.startsWith('[')) break;
    const equals = line.indexOf('=');
    // A line without = gives -1, and the max turns that into an empty key, which is no kind. A
    // slice to -1 would drop the last letter and read Modules as Module.
    const kind = KINDS.get(line.slice(0, Math.max(0, equals)));
    const value = line.slice(equals + 1);
    // A document's value goes on after a slash: B/&H00000000 names the module B.
    if (kind !== undefined && value !== '') kinds.set(value.split('/', 1)[0]!.trim(), kind);
  }
  return kinds;
}

/** Whether the project is not locked for viewing. */
function mayBeViewed(words: string): boolean {
  const quoted = (key: string): string | undefined => new RegExp(`^${key}="([^"\\r\\n]*)"`, 'm').exec(words)?.[1];
  const [id, view] = [quoted('ID'), quoted('GC')];
  // Whatever is missing or does not decrypt counts as locked. Open means a value of exactly one
  // byte, 0xff.
  if (id === undefined || view === undefined) return false;
  const bytes = decrypted(view, id);
  return bytes?.length === 1 && bytes[0] === 0xff;
}

/** One of the project's hidden values (MS-OVBA 2.4.3.3); null when it does not come out whole. */
export function decrypted(hex: string, projectId: string): Uint8Array | null {
  // Fourteen digits are seven bytes, the least there can be: seed, version and key, then four for
  // the length.
  if (hex.length < 14 || !/^(?:[0-9a-f]{2})+$/i.test(hex)) return null;
  const bytes = Uint8Array.from({ length: hex.length / 2 }, (_, at) =>
    Number.parseInt(hex.slice(at * 2, at * 2 + 2), 16),
  );
  const [seed, version, key] = bytes as unknown as [number, number, number];
  let sum = 0;
  for (let at = 0; at < projectId.length; at++) sum += projectId.charCodeAt(at) & 0xff;
  // The version must come out as 2, and the key as the low byte of the sum of the project id's
  // characters. A value copied from a project with another sum fails here.
  if ((seed ^ version) !== 2 || (seed ^ key) !== (sum & 0xff)) return null;

  // Each byte is opened with the plain byte before it and the hidden byte two before it, so the
  // bytes must be taken in order. For the first, those are the opened key and the hidden version.
  let [plain, last, before] = [seed ^ key, key, version];
  const open = bytes.subarray(3).map(byte => {
    plain = byte ^ ((before + plain) & 0xff);
    [before, last] = [last, byte];
    return plain;
  });
  // Between 0 and 3 filler bytes stand before the length, as the seed says: 0x0e & 6 is 6, which
  // gives 3.
  const ignored = (seed & 6) / 2;
  if (open.length < ignored + 4) return null;
  // The map made an array with a buffer of its own, so an offset into that buffer is an offset
  // into open.
  const length = new DataView(open.buffer, ignored, 4).getUint32(0, true);
  const data = open.subarray(ignored + 4);
  return data.length === length ? data : null;
}

/** The macros a person can run, as Excel's own list has them. */
function macrosOf(modules: readonly ModuleRead[]): MacroItem[] {
  // Option Private Module hides a standard module's macros but not a document's. A macro is a
  // whole Sub that is not private and takes nothing.
  const found = modules
    .filter(({ kind, isPrivate }) => (kind === 'standard' && !isPrivate) || kind === 'document')
    .flatMap(module =>
      module.procedures
        .filter(({ kind, private: isPrivate, takes, ends }) => kind === 'Sub' && !isPrivate && !takes && ends)
        .map(({ name, at, end }) => ({ module, name, at, end })),
    );
  // Names are counted among the macros found, so a private Sub with the same name elsewhere does
  // not lengthen a label.
  const counts = new Map<string, number>();
  for (const { name } of found) counts.set(name.toLowerCase(), (counts.get(name.toLowerCase()) ?? 0) + 1);
  // Capitals and accents do not count in the order. Labels that compare equal stay in the order of
  // their modules, as the sort is stable.
  const { compare } = new Intl.Collator('en', { sensitivity: 'base' });
  return found
    .map(({ module, name, at, end }) => {
      const isShared = module.kind === 'document' || counts.get(name.toLowerCase())! > 1;
      return { module: module.name, name, label: isShared ? `${module.name}.${name}` : name, at, end };
    })
    .sort((a, b) => compare(a.label, b.label));
}
