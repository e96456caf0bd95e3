/**
 * A macro project (MS-OVBA) as source alone: Excel compiles it when it opens the workbook. Its text is in code page 1252.
 */
import { compoundFile } from './compound.ts';

/** What a module belongs to: nothing, the workbook, a sheet, or a class of its own. */
export type Base = 'module' | 'workbook' | 'sheet' | 'class';

export type Module = { readonly name: string; readonly base: Base; readonly lines: readonly string[] };

export type Macros = {
  readonly modules: readonly Module[];
  /** Its code may not be looked at. */
  readonly locked?: true;
};

const CLASSES = {
  workbook: '0{00020819-0000-0000-C000-000000000046}',
  sheet: '0{00020820-0000-0000-C000-000000000046}',
};

const latin = (text: string): Buffer => Buffer.from(text, 'latin1');
const wide = (text: string): Buffer => Buffer.from(text, 'utf16le');
const two = (n: number): Buffer => Buffer.from([n & 0xff, n >> 8]);
const four = (n: number): Buffer => Buffer.concat([two(n & 0xffff), two(n >>> 16)]);

// ---- The code -----------------------------------------------------------------------------------------------------------

/** The lines that the macro editor keeps to itself. */
function attributes({ name, base }: Module): readonly string[] {
  const first = `Attribute VB_Name = "${name}"`;
  if (base === 'module') return [first];
  const own = base === 'class' ? '0{FCFB3D2A-A0FA-1068-A738-08002B3371B5}' : CLASSES[base];
  const isOwn = base === 'class' ? 'False' : 'True';
  return [
    first,
    `Attribute VB_Base = "${own}"`,
    'Attribute VB_GlobalNameSpace = False',
    'Attribute VB_Creatable = False',
    `Attribute VB_PredeclaredId = ${isOwn}`,
    `Attribute VB_Exposed = ${isOwn}`,
    'Attribute VB_TemplateDerived = False',
    `Attribute VB_Customizable = ${isOwn}`,
  ];
}

const PIECE = 4096;
/** A shorter last piece is written byte by byte, a mark before each eight. */
const BY_BYTES = 3600;

/** Compressed as MS-OVBA has it, without looking for what repeats: whole pieces stand as they are. */
function compressed(plain: Buffer): Buffer {
  const pieces: Buffer[] = [Buffer.from([1])];
  for (let at = 0; at < plain.length; at += PIECE) {
    const piece = plain.subarray(at, at + PIECE);
    if (piece.length === PIECE) {
      pieces.push(two(0x3fff), piece);
      continue;
    }
    if (piece.length > BY_BYTES) throw new Error('corpus-maker: a module whose last piece does not fit');
    const marked: Buffer[] = [];
    for (let byte = 0; byte < piece.length; byte += 8) marked.push(Buffer.from([0]), piece.subarray(byte, byte + 8));
    const body = Buffer.concat(marked);
    pieces.push(two((body.length - 1) | 0xb000), body);
  }
  return Buffer.concat(pieces);
}

function sourceOf(module: Module): Buffer {
  const text = [...attributes(module), ...module.lines, ''].join('\r\n');
  // Blank lines at the end carry a last piece that is too long into the next.
  const over = text.length % PIECE;
  return latin(over > BY_BYTES ? text + '\r\n'.repeat(Math.ceil((PIECE - over) / 2) + 1) : text);
}

// ---- The list of modules --------------------------------------------------------------------------------------------------

const record = (id: number, data: Uint8Array = Buffer.alloc(0)): Buffer =>
  Buffer.concat([two(id), four(data.length), data]);

const both = (id: number, wideId: number, text: string): Buffer =>
  Buffer.concat([record(id, latin(text)), record(wideId, wide(text))]);

const list = (modules: readonly Module[]): Buffer =>
  Buffer.concat([
    record(0x01, four(3)),
    record(0x02, four(0x409)),
    record(0x14, four(0x409)),
    record(0x03, two(1252)),
    record(0x04, latin('VBAProject')),
    both(0x05, 0x40, ''),
    Buffer.concat([record(0x06), record(0x3d)]),
    record(0x07, four(0)),
    record(0x08, four(0)),
    Buffer.concat([two(0x09), four(4), four(1), two(0)]),
    both(0x0c, 0x3c, ''),
    record(0x0f, two(modules.length)),
    record(0x13, two(0xffff)),
    ...modules.flatMap(({ name, base }) => [
      both(0x19, 0x47, name),
      both(0x1a, 0x32, name),
      both(0x1c, 0x48, ''),
      record(0x31, four(0)),
      record(0x1e, four(0)),
      record(0x2c, two(0xffff)),
      record(base === 'module' ? 0x21 : 0x22),
      record(0x2b),
    ]),
    record(0x10),
  ]);

// ---- The project's own text ---------------------------------------------------------------------------------------------------

const ID = '{5D5E6B3A-0F5C-4E0B-9C1C-2A7C5B3F1E10}';

/** Bytes as the project hides them, keyed by its id. */
function hidden(data: readonly number[]): string {
  const key = Array.from(ID, letter => letter.charCodeAt(0)).reduce((sum, code) => (sum + code) & 0xff, 0);
  const made = [0, 2, key];
  let [plain, last, before] = [key, key, 2];
  for (const value of [data.length, 0, 0, 0, ...data]) {
    const next = value ^ ((before + plain) & 0xff);
    made.push(next);
    [plain, before, last] = [value, last, next];
  }
  return Buffer.from(made).toString('hex').toUpperCase();
}

const KINDS = { module: 'Module', workbook: 'Document', sheet: 'Document', class: 'Class' } as const;

const described = ({ modules, locked }: Macros): string =>
  [
    `ID="${ID}"`,
    ...modules.map(({ name, base }) => `${KINDS[base]}=${name}${KINDS[base] === 'Document' ? '/&H00000000' : ''}`),
    'Name="VBAProject"',
    'HelpContextID="0"',
    'VersionCompatible32="393222000"',
    `CMG="${hidden([locked ? 1 : 0, 0, 0, 0])}"`,
    `DPB="${hidden([0])}"`,
    `GC="${hidden([locked ? 0 : 0xff])}"`,
    '',
    '[Host Extender Info]',
    '&H00000001={3832D640-CF90-11CF-8E43-00A0C911005A};VBE;&H00000000',
    '',
    '[Workspace]',
    ...modules.map(({ name }) => `${name}=0, 0, 0, 0, C`),
    '',
  ].join('\r\n');

export function macroProject(macros: Macros): Uint8Array {
  const { modules } = macros;
  const names = modules.flatMap(({ name }) => [latin(name), Buffer.alloc(1), wide(name), Buffer.alloc(2)]);
  return compoundFile([
    {
      name: 'VBA',
      holds: [
        { name: 'dir', bytes: compressed(list(modules)) },
        // No version compiled it.
        { name: '_VBA_PROJECT', bytes: Buffer.from('cc61ffff000000', 'hex') },
        ...modules.map(module => ({ name: module.name, bytes: compressed(sourceOf(module)) })),
      ],
    },
    { name: 'PROJECT', bytes: latin(described(macros)) },
    { name: 'PROJECTwm', bytes: Buffer.concat([...names, Buffer.alloc(2)]) },
  ]);
}
