/** A small macro project, made for tests with the stated modules; its source was never compiled. */
import { writeCompound } from '../src/xlsx/files/compound.ts';
import type { CompoundNode } from '../src/xlsx/files/types.ts';
import { compress } from '../src/xlsx/macro/container.ts';
import type { ModuleKind } from '../src/xlsx/macro/types.ts';

export type MadeModule = { readonly name: string; readonly kind: ModuleKind; readonly source: string };

export const MADE_MODULES: readonly MadeModule[] = [
  {
    name: 'Module1',
    kind: 'standard',
    source:
      'Sub Banana()\r\nx = 1\r\nEnd Sub\r\nSub apple()\r\nEnd Sub\r\nSub go()\r\n' +
      'Attribute go.VB_Description = "Goes"\r\nAttribute go.VB_ProcData.VB_Invoke_Func = "k\\n14"\r\nEnd Sub\r\n' +
      'Private Sub Hidden()\r\nEnd Sub\r\nSub Takes(a)\r\nEnd Sub\r\nFunction F()\r\nEnd Function\r\n',
  },
  { name: 'Module2', kind: 'standard', source: 'Sub Go()\r\nEnd Sub\r\n' },
  { name: 'ThisWorkbook', kind: 'document', source: 'Sub Tidy()\r\nEnd Sub\r\n' },
  { name: 'Class1', kind: 'class', source: 'Sub InClass()\r\nEnd Sub\r\n' },
];

export type MadeProject = {
  readonly modules?: readonly MadeModule[];
  readonly codePage?: number;
  /** What the project says of being viewed: 0xff for yes. */
  readonly view?: number;
  /** A stream left out, or one whose first byte is wrong. */
  readonly without?: string;
  readonly broken?: string;
  readonly form?: boolean;
};

const latin = (text: string): Uint8Array => Buffer.from(text, 'latin1');
const wide = (text: string): Uint8Array => Buffer.from(text, 'utf16le');

const record = (id: number, data: Uint8Array = new Uint8Array(0)): Uint8Array => {
  const head = Buffer.alloc(6);
  head.writeUInt16LE(id, 0);
  head.writeUInt32LE(data.length, 2);
  return Buffer.concat([head, data]);
};

const two = (n: number): Uint8Array => Uint8Array.of(n & 0xff, n >> 8);

/** A byte as the project's description hides it, keyed by the project's id (MS-OVBA 2.4.3.2). */
function hidden(byte: number, id: string): string {
  const key = Array.from(id, char => char.charCodeAt(0)).reduce((sum, code) => (sum + code) & 0xff, 0);
  const made = [0, 2, key];
  let [plain, last, before] = [key, key, 2];
  for (const value of [1, 0, 0, 0, byte]) {
    const next = value ^ ((before + plain) & 0xff);
    made.push(next);
    [plain, before, last] = [value, last, next];
  }
  return Buffer.from(made).toString('hex').toUpperCase();
}

const KEYS = { standard: 'Module', document: 'Document', class: 'Class', form: 'BaseClass' } as const;

export function madeProject({
  modules = MADE_MODULES,
  codePage = 1252,
  view = 0xff,
  without,
  broken,
  form,
}: MadeProject = {}): Uint8Array {
  const dir = Buffer.concat([
    record(0x0001, new Uint8Array(4)),
    record(0x0003, two(codePage)),
    record(0x0004, latin('VBAProject')),
    Buffer.concat([two(0x0009), new Uint8Array(10)]),
    record(0x000f, two(modules.length)),
    ...modules.flatMap(({ name, kind }) => [
      record(0x0019, latin(name)),
      record(0x0047, wide(name)),
      record(0x001a, latin(name)),
      record(0x0032, wide(name)),
      record(0x0031, Uint8Array.of(3, 0, 0, 0)),
      record(kind === 'standard' ? 0x0021 : 0x0022),
      record(0x002b),
    ]),
    record(0x0010),
  ]);
  const id = '{00000000-0000-0000-0000-000000000000}';
  const lines = modules.map(({ name, kind }) => `${KEYS[kind]}=${name}${kind === 'document' ? '/&H00000000' : ''}`);
  const project = [`ID="${id}"`, ...lines, 'Name="VBAProject"', `GC="${hidden(view, id)}"`, '', '[Workspace]'];
  for (const { name } of modules) project.push(`${name}=0, 0, 0, 0, C`);

  const stream = (name: string, data: Uint8Array): CompoundNode[] => {
    if (name === without) return [];
    const bytes = Uint8Array.from(data);
    if (name === broken) bytes[name === 'dir' ? 0 : 3] = 9;
    return [{ name, data: bytes }];
  };
  const names = modules.flatMap(({ name }) => [latin(name), Uint8Array.of(0), wide(name), Uint8Array.of(0, 0)]);
  return writeCompound({
    name: 'Root Entry',
    kids: [
      {
        name: 'VBA',
        kids: [
          ...stream('dir', compress(dir)),
          ...stream('_VBA_PROJECT', latin('compiled')),
          ...stream('__SRP_0', latin('cache')),
          ...stream('__SRP_x', latin('no cache')),
          ...modules.flatMap(({ name, source }) =>
            stream(name, Buffer.concat([latin('abc'), compress(latin(`Attribute VB_Name = "${name}"\r\n${source}`))])),
          ),
        ],
      },
      ...stream('PROJECT', latin(`${project.join('\r\n')}\r\n`)),
      ...stream('PROJECTwm', Buffer.concat([...names, Uint8Array.of(0, 0)])),
      ...(form ? [{ name: 'UserForm1', kids: [{ name: 'f', data: latin('form') }] }] : []),
    ],
  });
}
