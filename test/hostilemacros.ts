/**
 * Macro projects as nobody writes them: real ones damaged, and made ones whose code is put together by chance or built to
 * be read or run without end. Each is read, given a module, and every macro in it is run. Nothing may throw or take long,
 * and what is refused before it runs may not have touched a cell.
 *
 * A project is made from its number alone, so that one that failed can be made again.
 */
import { OpcPackage } from '../src/hearthkit/package.ts';
import { readCompound, writeCompound } from '../src/xlsx/files/compound.ts';
import type { CompoundEntry, CompoundNode } from '../src/xlsx/files/types.ts';
import { compress, decompress } from '../src/xlsx/macro/container.ts';
import { readProject } from '../src/xlsx/macro/project.ts';
import { withModule } from '../src/xlsx/macro/projectwriter.ts';
import { runMacro } from '../src/xlsx/macro/run.ts';
import { macroHost } from './macrohost.ts';
import { madeProject } from './macroproject.ts';
import { corpusFiles } from './shared.ts';

/** The macro projects of the real workbooks at hand. */
export const realProjects = (): readonly Uint8Array[] =>
  corpusFiles()
    .filter(({ name }) => name.endsWith('.xlsm'))
    .map(file => OpcPackage.open(file.read()))
    .filter(book => book.has('xl/vbaProject.bin'))
    .map(book => book.read('xl/vbaProject.bin'));

/** Numbers by chance, the same for the same seed. */
function chance(seed: number): (below: number) => number {
  let state = seed >>> 0;
  return below => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) % below;
  };
}

type Roll = (below: number) => number;

const one = <T>(roll: Roll, list: readonly T[]): T => list[roll(list.length)]!;

const many = (roll: Roll, most: number, make: () => string, between = ''): string =>
  Array.from({ length: roll(most) }, make).join(between);

// ---- Damaged projects -------------------------------------------------------------------------------------------------

function damaged(roll: Roll, bytes: Uint8Array): Uint8Array {
  const copy = bytes.slice(0, roll(8) === 0 ? roll(bytes.length) : bytes.length);
  if (copy.length === 0) return copy;
  for (let n = roll(12); n >= 0; n--) {
    const at = roll(copy.length);
    const to = one(roll, [0, 0xff, roll(256), copy[at]! ^ (1 << roll(8))]);
    copy.fill(to, at, at + 1 + (roll(6) === 0 ? roll(64) : 0));
  }
  return copy;
}

/** The project with some of its streams damaged after they were unpacked, so that the damage is met further in. */
function damagedInside(roll: Roll, bytes: Uint8Array): Uint8Array {
  const file = readCompound(bytes)!;
  const node = (entry: CompoundEntry): CompoundNode => {
    if (entry.type !== 2) return { name: entry.name, kids: file.childrenOf(entry).map(node) };
    const data = file.streamOf(entry) ?? new Uint8Array(0);
    if (roll(2) === 0) return { name: entry.name, data };
    if (entry.name !== 'dir') return { name: entry.name, data: damaged(roll, data) };
    return { name: entry.name, data: compress(damaged(roll, decompress(data))) };
  };
  try {
    return writeCompound({ name: file.root.name, kids: file.childrenOf(file.root).map(node) });
  } catch {
    // What was damaged does not pack again.
    return damaged(roll, bytes);
  }
}

// ---- Made code --------------------------------------------------------------------------------------------------------

const NAMES = ['x', 'y', 's$', 'i', 'F', 'G', 'Main', 'constructor', '__proto__', 'Range', 'Cells', 'xlUp', 'Total'];
const VALUES = [
  '1',
  '0',
  '-1',
  '2.5',
  '32767',
  '"a"',
  '""',
  '"12"',
  'True',
  'Empty',
  'Nothing',
  '&HFFFF',
  '1E308',
  'Null',
];
const OPERATORS = [
  '+',
  '-',
  '*',
  '/',
  '\\',
  'Mod',
  '^',
  '&',
  '=',
  '<>',
  '<',
  '>',
  'And',
  'Or',
  'Xor',
  'Eqv',
  'Imp',
  'Is',
];
const CALLS = [
  'Len',
  'Left',
  'Mid',
  'Replace',
  'Space',
  'UCase',
  'InStr',
  'CInt',
  'Val',
  'IIf',
  'F',
  'G',
  'Cells',
  'Range',
];
const MEMBERS = [
  'Value',
  'Offset',
  'Resize',
  'End',
  'Font',
  'Interior',
  'Count',
  'Rows',
  'Columns',
  'Address',
  'Cells',
  'Color',
];

function value(roll: Roll, depth = 0): string {
  const inner = (): string => value(roll, depth + 1);
  switch (depth > 4 ? roll(2) : roll(8)) {
    case 0:
      return one(roll, VALUES);
    case 1:
      return one(roll, NAMES);
    case 2:
      return `(${inner()})`;
    case 3:
      return `${one(roll, ['-', 'Not ', '+'])}${inner()}`;
    case 4:
      return `${one(roll, CALLS)}(${many(roll, 4, inner, ', ')})`;
    case 5:
      return `Range("${one(roll, ['A1', 'A1:C3', 'B:B', 'XFD1048576', 'zz'])}").${one(roll, MEMBERS)}`;
    default:
      return `${inner()} ${one(roll, OPERATORS)} ${inner()}`;
  }
}

const HEADS = [
  'If # Then',
  'For i = # To #',
  'For Each c In #',
  'Do While #',
  'Do',
  'While #',
  'Select Case #',
  'With #',
];
const ENDS = [
  'End If',
  'Next',
  'Next i, x',
  'Loop',
  'Loop Until #',
  'Wend',
  'End Select',
  'End With',
  'Else',
  'Case #',
  'Case Else',
];
const LINES = [
  '# = #',
  'x = #',
  'Range("A1") = #',
  'F #, #',
  'Call G(#)',
  'Debug.Print #',
  'If # Then x = # Else y = #',
  'Exit For',
  'End',
];
const ODD = [
  'Dim x As Integer',
  'Static x',
  'Const A = A + 1',
  'ElseIf # Then',
  '#If VBA7',
  '"',
  "' _",
  'x = [A1]',
  'Sub H()',
  'End Sub',
];

function code(roll: Roll): string {
  const line = (): string =>
    one(roll, one(roll, [HEADS, ENDS, LINES, LINES, LINES, ODD])).replace(/#/g, () => value(roll));
  const body = (): string => many(roll, 30, line, '\r\n');
  return (
    `${roll(4) === 0 ? `${line()}\r\n` : ''}Sub Main()\r\n${body()}\r\nEnd Sub\r\n` +
    `Function F(Optional a, Optional b = ${value(roll)})\r\n${body()}\r\nEnd Function\r\nSub G(a)\r\n${body()}\r\nEnd Sub`
  );
}

/** Code without a fault to be seen before it runs. */
function sound(roll: Roll): string {
  const inner = (depth: number): string => {
    const next = (): string => inner(depth + 1);
    const leaf = [
      'x',
      'y',
      's',
      'b',
      'c',
      'v',
      '1',
      '0',
      '2.5',
      '32767',
      '"7"',
      '"12"',
      '""',
      'True',
      'Empty',
      'Range("A1")',
    ];
    switch (depth > 3 ? 0 : roll(7)) {
      case 0:
      case 1:
        return one(roll, leaf);
      case 2:
        return `(${next()} ${one(roll, OPERATORS.slice(0, -1))} ${next()})`;
      case 3:
        return `${one(roll, ['Len', 'UCase', 'CStr', 'CInt', 'Val', 'Abs', 'Int', 'IsNumeric', 'F', 'Space'])}(v & ${next()})`;
      case 4:
        return `Cells(${next()}, ${next()}).${one(roll, ['Value', 'Row', 'Address', 'Offset(1, 0)', 'End(xlDown)'])}`;
      case 5:
        return `IIf(${next()}, ${next()}, ${next()})`;
      default:
        return `(${one(roll, ['-', 'Not '])}${next()})`;
    }
  };
  const body = (depth: number): string =>
    Array.from({ length: 1 + roll(4) }, () => {
      const more = (): string => (depth > 3 ? 'x = x + 1' : body(depth + 1));
      return one(roll, [
        () => `${one(roll, ['x', 'y', 's', 'b', 'v', 'Range("A1")', 'Cells(x, 2)', 'Set c', 'c'])} = ${inner(0)}`,
        () => `If ${inner(0)} Then\r\n${more()}\r\nElse\r\n${more()}\r\nEnd If`,
        () => `For i = ${inner(2)} To ${inner(2)}\r\n${more()}\r\nNext`,
        () => `For Each c In Range("A1:B3")\r\n${more()}\r\nNext`,
        () => `Do\r\n${more()}\r\nLoop While ${inner(0)}`,
        () => `Select Case ${inner(0)}\r\nCase ${inner(1)}, Is > ${inner(1)}\r\n${more()}\r\nEnd Select`,
        () => `With Range("A1:C3")\r\n.Interior.Color = ${inner(1)}\r\n${more()}\r\nEnd With`,
        () =>
          one(roll, [
            'Exit Sub',
            'Selection.ClearContents',
            'Sheets(2).Select',
            'Range("B2").Select',
            'x = F(y)',
            'Main',
          ]),
      ])();
    }).join('\r\n');
  return (
    `Sub Main()\r\nDim i, x, y As Long, s As String, b As Boolean, c As Range\r\nStatic v\r\n${body(0)}\r\nEnd Sub\r\n` +
    `Function F(n)\r\nn = n & "1"\r\nF = Len(n)\r\nEnd Function`
  );
}

/** Code that wants to be read or run for ever, in different lengths. */
const ENDLESS: readonly ((times: number) => string)[] = [
  times => 'If a Then\r\n'.repeat(times),
  times => 'For i = 1 To 2\r\nDo\r\nSelect Case 1\r\nCase 1\r\nWith x\r\n'.repeat(times),
  times => `${'Do While a\r\n'.repeat(times)}${'Loop While b\r\n'.repeat(times)}`,
  times => `${'For i = 1 To 9\r\n'.repeat(times)}x = i\r\n${'Next\r\n'.repeat(times)}`,
  times => `x = ${'('.repeat(times)}1${')'.repeat(times)}`,
  times => `x = ${'1 + '.repeat(times)}1`,
  times => `x = ${'-'.repeat(times)}1`,
  times => `x = Range("A1")${'.Offset(0, 1)'.repeat(times)}`,
  times => `Do\r\n${'x = x & "ab" & x\r\n'.repeat(times)}Loop`,
  times => `Do\r\nRange("A1:Z${times}") = 1\r\nLoop`,
  () => 'Do\r\nMain\r\nLoop',
  () => 's = Space(900000)\r\nDo\r\ns = StrReverse(Replace(s, " ", "ab"))\r\nLoop',
  times => `End Sub\r\n${'Sub H()\r\n'.repeat(times)}`,
  times => `If a Then ${'If b Then '.repeat(times)}x = 1`,
  times => `x = 1${' _\r\n'.repeat(times)}`,
];

function madeCode(roll: Roll): string {
  if (roll(2) === 0) return sound(roll);
  if (roll(5) !== 0) return code(roll);
  return `Sub Main()\r\n${one(roll, ENDLESS)(1 + roll(one(roll, [40, 400, 4000])))}\r\nEnd Sub`;
}

// ---- One project ------------------------------------------------------------------------------------------------------

export function hostileProject(seed: number, real: readonly Uint8Array[]): Uint8Array {
  const roll = chance(seed);
  const kind = real.length === 0 ? 3 : roll(4);
  if (kind === 0) return damaged(roll, one(roll, real));
  if (kind === 1) return damagedInside(roll, one(roll, real));
  const modules = Array.from({ length: 1 + roll(3) }, (_, n) => ({
    name: one(roll, [`Module${n}`, `Module${n}`, 'constructor', '__proto__']),
    kind: n === 0 ? ('standard' as const) : one(roll, ['standard', 'document', 'class'] as const),
    source: madeCode(roll),
  }));
  return madeProject({ modules: modules.filter(({ name }, at) => modules.findIndex(one => one.name === name) === at) });
}

/** `ms` is what the reading took, or the slowest macro: the processor's time, which other programs do not add to. */
export type Tried = { readonly macros: number; readonly ran: number; readonly ms: number };

/** Reads, writes and runs a project; throws where that ends in anything but an answer. */
export function tryProject(bytes: Uint8Array): Tried {
  let ms = 0;
  const timed = <T>(work: () => T): T => {
    const begun = process.threadCpuUsage();
    const answer = work();
    ms = Math.max(ms, process.threadCpuUsage(begun).user / 1000);
    return answer;
  };
  const project = timed(() => readProject(bytes));
  let [macros, ran] = [0, 0];
  if (project.ok) {
    const written = withModule(bytes, { name: 'Added1', code: 'Sub Added()\r\nEnd Sub' });
    if (written.ok && !readProject(written.bytes).ok) throw new Error('what was written does not read');
    for (const macro of project.locked ? [] : project.macros.slice(0, 5)) {
      const host = macroHost({ Sheet1: { A1: 1, B2: 'x' }, Sheet2: {} });
      const start = { sheet: 0, area: { top: 1, left: 1, bottom: 1, right: 1 }, active: { row: 1, col: 1 } };
      const before = JSON.stringify([...host.cells]);
      const run = timed(() => runMacro(project.modules, macro, host, start));
      macros++;
      if (run.ok) ran++;
      else if (run.line === undefined && (host.asked.length > 0 || JSON.stringify([...host.cells]) !== before)) {
        throw new Error('what was refused had begun');
      }
    }
  }
  return { macros, ran, ms };
}
