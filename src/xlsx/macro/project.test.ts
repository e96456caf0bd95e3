/*
 * Tests the macro project from its packed bytes up to its list of macros, then the writing of
 * modules into it. Small projects come from madeProject, whose options spoil, lock or leave out
 * one part at a time. The read and written helpers fail with the refusal's own words, so a test
 * can go straight on to the result. Changes are checked stream by stream through streamsOf, and
 * the last test does the same with real workbooks.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MADE_MODULES, madeProject } from '../../../test/macroproject.ts';
import { corpusTest } from '../../../test/shared.ts';
import { OpcPackage } from '../../hearthkit/package.ts';
import { readCompound, writeCompound } from '../files/compound.ts';
import { compress, decompress } from './container.ts';
import { decrypted, kindsIn, proceduresOf, readProject, shownCode, textIn } from './project.ts';
import { STUB, withModule } from './projectwriter.ts';
import type { MacroProject } from './types.ts';

const bytesOf = (text: string): Uint8Array => new TextEncoder().encode(text);
const hex = (bytes: Uint8Array): string => Buffer.from(bytes).toString('hex');

const read = (bytes: Uint8Array): MacroProject => {
  const project = readProject(bytes);
  assert.ok(project.ok, project.ok ? '' : project.why);
  return project;
};

// The expected bytes can be worked out by hand. For abc, 01 opens the stream and 03 b0 is the
// header 0xb003: its low twelve bits give 3, for a chunk of 6 bytes, which are the header, one
// flag byte and three letters. For 46 letters the flag 02 marks the second token as a copy; 2a 00
// means one letter back, 42 + 3 = 45 times, and 1 + 45 = 46.
test('a stream is packed as the standard has it, and comes back', () => {
  assert.equal(hex(compress(bytesOf(''))), '01');
  assert.equal(hex(compress(bytesOf('abc'))), '0103b000616263');
  assert.equal(hex(compress(bytesOf('a'.repeat(46)))), '0103b002612a00');
  const long = bytesOf(Array.from({ length: 3000 }, (_, n) => `Line ${n * n}\r\n`).join(''));
  assert.deepEqual(decompress(compress(long)), long);
  // Unpacking starts at offset 1, past the 9, and the lone 7 after the last chunk is passed over.
  assert.deepEqual(decompress(Uint8Array.of(9, 1, 3, 0xb0, 0, 97, 98, 99, 7), 1), bytesOf('abc'));
  // In turn: a wrong first byte, a header with the wrong marking bits, a copy with nothing before
  // it, and a copy reaching 16 letters back where there is one.
  for (const broken of ['00', '0103c000616263', '0103b001616263', '0103b00261ffff']) {
    assert.throws(() => decompress(Buffer.from(broken, 'hex')), broken);
  }
  // Bytes with few repeats do not fit: 4096 letters need 512 flag bytes as well, 4608 in all,
  // which is more than a chunk can hold.
  assert.throws(() => compress(Uint8Array.from({ length: 4096 }, (_, n) => (n % 2 === 0 ? n >> 1 : n >> 8) ^ (n * 7))));
});

test('a chunk gives no more than it may, and all streams together neither', () => {
  // One letter, then copies as long as they can be: a few bytes that stand for very many.
  const bomb = Uint8Array.from([1, 0xff, 0xbf, 2, 97, ...Array.from({ length: 2000 }, () => [0xff, 0x0f]).flat()]);
  // The first copy, 0x0fff, stands for 4095 + 3 = 4098 letters. With the letter before it that
  // makes 4099, where a chunk may give 4096.
  assert.throws(() => decompress(bomb), /gives too much/);
  // Twenty chunks of 4096 bytes against an allowance of nineteen: no chunk is too long by itself,
  // so it is the shared count that stops the reading.
  const full = compress(new Uint8Array(4096 * 20));
  assert.throws(() => decompress(full, 0, { left: 4096 * 19 }), /more than may be read/);
});

test('the editor’s code has no headings, and its procedures their lines', () => {
  // Attribute lines go whatever their capitals, while Attributes is another word and stays. The
  // break at the end goes too.
  const source =
    'VERSION 1.0 CLASS\r\nBEGIN\r\n  MultiUse = -1\r\nEND\r\nAttribute VB_Name = "C"\r\nattribute x = 1\r\nAttributes = 1\r\n';
  assert.equal(shownCode(source), 'Attributes = 1');
  // Lines count from 0, so Wide begins at 2 although its heading runs on to 4. The apostrophe
  // inside quotes opens no comment, and Exit Sub closes nothing. Open1 has no end because another
  // Sub begins first; Numbered passes over End Function and ends at the End Sub with a line number
  // before it.
  const code = [
    'Option Private Module',
    "' Sub Commented()",
    'Public Static Sub Wide( _',
    '    ByVal a, _',
    '    b)',
    'x = "\'": Exit Sub',
    'End Sub',
    'Private Function F() As Long',
    'end  function',
    'Property Get P()',
    'End Property',
    'Declare Sub Beep Lib "kernel32" ()',
    'Sub Short(): x = 1: End Sub',
    'Sub Open1 ()',
    'Sub Numbered()',
    'End Function',
    '10 End Sub',
    'Sub Open2()',
  ].join('\n');
  const { procs, privateModule } = proceduresOf(code);
  assert.equal(privateModule, true);
  assert.deepEqual(
    procs.map(({ name, kind, private: isPrivate, takes, at, end, ends }) => [
      ...[name, kind, isPrivate, takes, at],
      ends ? end : 'no end',
    ]),
    [
      ['Wide', 'Sub', false, true, 2, 6],
      ['F', 'Function', true, false, 7, 8],
      ['P', 'Property', false, false, 9, 10],
      ['Short', 'Sub', false, false, 12, 12],
      ['Open1', 'Sub', false, false, 13, 'no end'],
      ['Numbered', 'Sub', false, false, 14, 16],
      ['Open2', 'Sub', false, false, 17, 'no end'],
    ],
  );
});

test('the project’s own words say what its modules are and whether they may be seen', () => {
  // The value is cut at its slash, an empty name gives nothing, and E comes after a heading in
  // brackets, where the reading stops.
  const text =
    'ID="{x}"\r\nModule=A\r\nDocument=B/&H00000000\r\nClass=C\r\nBaseClass=D\r\nModule=\r\n[Workspace]\r\nModule=E';
  assert.deepEqual(Object.fromEntries(kindsIn(text)), { A: 'standard', B: 'document', C: 'class', D: 'form' });
  assert.equal(textIn(Uint8Array.of(0x80), 1252), '€');
  // The byte is a plain A, so it is the code page that is refused and not the letter.
  assert.equal(textIn(Uint8Array.of(0x41), 437), null);
  assert.equal(decrypted('00', 'x'), null);
});

test('macros are listed as Excel lists them', () => {
  const project = read(madeProject());
  assert.deepEqual(
    project.modules.map(({ name, kind }) => [name, kind]),
    MADE_MODULES.map(({ name, kind }) => [name, kind]),
  );
  // The order minds no capitals: by character codes Banana would come before apple. The two macros
  // called go need their module's name to be told apart, and Tidy has its own because it is in a
  // document module.
  assert.deepEqual(
    project.macros.map(({ label, at, end }) => [label, at, end]),
    [
      ['apple', 3, 4],
      ['Banana', 0, 2],
      ['Module1.go', 5, 6],
      ['Module2.Go', 0, 1],
      ['ThisWorkbook.Tidy', 0, 1],
    ],
  );
  // A Sub that another heading cuts off before its End is not offered; the whole one after it is.
  const source = 'Sub Open1()\r\nx = 1\r\nSub Whole()\r\nEnd Sub';
  const half = read(madeProject({ modules: [{ name: 'Module1', kind: 'standard', source }] }));
  assert.deepEqual(
    half.macros.map(({ label }) => label),
    ['Whole'],
  );
  // A locked project still lists its macros, but without their lines, and deepEqual would fail if
  // at or end were there. Its modules give neither code nor source.
  const locked = read(madeProject({ view: 0 }));
  assert.ok(locked.locked);
  assert.deepEqual(locked.macros[0], { module: 'Module1', name: 'apple', label: 'apple' });
  assert.ok(locked.modules.every(({ code, source }) => code === null && source === null));
});

test('a project that cannot be read says why', () => {
  // MODULE1 and Module1 differ in capitals alone, and that is enough to count as the same name
  // twice.
  const cases: readonly [bytes: Uint8Array, why: string][] = [
    [new Uint8Array(0), 'Its macro project is not a file this app can read.'],
    [writeCompound({ name: 'Root Entry', kids: [] }), 'Its macro project has no list of its modules.'],
    [madeProject({ without: 'Module1' }), 'Its macro module Module1 is missing.'],
    [madeProject({ broken: 'Module1' }), 'Its macro module Module1 cannot be read.'],
    [madeProject({ broken: 'dir' }), "Its macro project's list of modules cannot be read."],
    [
      madeProject({ modules: [...MADE_MODULES, { name: 'MODULE1', kind: 'standard', source: 'Sub X()\r\nEnd Sub' }] }),
      'Its macro project has two modules called MODULE1, so this app cannot tell which of them is meant.',
    ],
    [madeProject({ codePage: 437 }), 'Its macros are written in a code page this app does not read.'],
  ];
  for (const [bytes, why] of cases) assert.deepEqual(readProject(bytes), { ok: false, why });
});

/** Every stream by its path, to see what a change left as it was. */
function streamsOf(bytes: Uint8Array): Map<string, string> {
  const file = readCompound(bytes)!;
  const found = new Map<string, string>();
  const walk = (entry: (typeof file)['root'], path: string): void => {
    for (const one of file.childrenOf(entry)) {
      // Type 2 is a stream. Another kind of child is walked as a storage, its name added to the
      // path.
      if (one.type === 2) found.set(`${path}${one.name}`, hex(file.streamOf(one)!));
      else walk(one, `${path}${one.name}/`);
    }
  };
  walk(file.root, '');
  return found;
}

const written = (bytes: Uint8Array, name: string, code: string): Uint8Array => {
  const answer = withModule(bytes, { name, code });
  assert.ok(answer.ok, answer.ok ? '' : answer.why);
  return answer.bytes;
};

test('a module is added, and its code replaced', () => {
  const before = madeProject();
  const added = written(before, 'Module3', 'Sub New1()\nEnd Sub');
  // The same change made twice gives the same bytes, so nothing such as the time may find its way
  // into the file.
  assert.deepEqual(written(before, 'Module3', 'Sub New1()\nEnd Sub'), added);
  const [old, now] = [streamsOf(before), streamsOf(added)];
  // A new stream counts as changed, since the old project has no data at its path.
  const changed = [...now].filter(([path, data]) => old.get(path) !== data).map(([path]) => path);
  assert.deepEqual(changed.sort(), ['PROJECT', 'PROJECTwm', 'VBA/Module3', 'VBA/_VBA_PROJECT', 'VBA/dir']);
  assert.deepEqual(
    [...old.keys()].filter(path => !now.has(path)),
    ['VBA/__SRP_0'],
  );
  assert.equal(now.get('VBA/_VBA_PROJECT'), hex(STUB));
  // The module is named twice in this text: in the list after Class1, and at the very end with the
  // place of its window.
  assert.match(
    Buffer.from(now.get('PROJECT')!, 'hex').toString('latin1'),
    /Class1\r\nModule=Module3\r\n[\s\S]*\r\nModule3=0, 0, 0, 0, C\r\n$/,
  );
  assert.equal(read(added).modules.at(-1)?.code, 'Sub New1()\r\nEnd Sub');

  // The name is found whatever its capitals, and the module keeps the spelling Module3. The list
  // has it already, so the PROJECT text stays the same to the byte.
  const again = written(added, 'module3', "Sub New1()\r\n' é\r\nEnd Sub\r\n");
  assert.equal(
    read(again).modules.at(-1)?.source,
    'Attribute VB_Name = "Module3"\r\nSub New1()\r\n\' é\r\nEnd Sub\r\n',
  );
  assert.equal(streamsOf(again).get('PROJECT'), now.get('PROJECT'));
});

test('a macro keeps its shortcut and description when its code is replaced', () => {
  // The heading of go runs over two lines. The kept attributes have to come after the closing
  // bracket, as between the two lines they would break the statement.
  const source = read(written(madeProject(), 'Module1', "' New\nSub go( _\n)\nx = 1\nEnd Sub\nSub Other()\nEnd Sub"))
    .modules[0]?.source;
  const kept = 'Attribute go.VB_Description = "Goes"\r\nAttribute go.VB_ProcData.VB_Invoke_Func = "k\\n14"';
  assert.ok(source?.includes(`Sub go( _\r\n)\r\n${kept}\r\nx = 1`), source ?? '');
});

test('what cannot be written says why, and nothing is', () => {
  // The € is refused although page 1252 has it, as the writer takes letters up to U+00FF. An
  // Attribute line is dropped on reading, so the code read back would differ from the code given.
  // Without its PROJECT text a project counts as locked.
  const cases: readonly [bytes: Uint8Array, name: string, code: string, why: RegExp][] = [
    [madeProject({ view: 0 }), 'A', '', /^Its macros are locked with a password/],
    [madeProject({ form: true }), 'A', '', /^Its macros have forms/],
    [madeProject(), 'ThisWorkbook', '', /^ThisWorkbook is not a module of code of its own/],
    [madeProject(), 'A', "' €", /has a letter this workbook's macros cannot hold/],
    [madeProject(), 'A', 'Attribute x = 1', /did not read back with the code given/],
    [madeProject({ without: 'PROJECT' }), 'A', '', /locked/],
  ];
  for (const [bytes, name, code, why] of cases) {
    const answer = withModule(bytes, { name, code });
    assert.match(answer.ok ? 'written' : answer.why, why);
  }
});

corpusTest('every real macro project is read, and takes a module', files => {
  let [modules, lines, macros, projects] = [0, 0, 0, 0];
  for (const file of files.filter(({ name }) => name.endsWith('.xlsm'))) {
    const book = OpcPackage.open(file.read());
    if (!book.has('xl/vbaProject.bin')) continue;
    const bytes = book.read('xl/vbaProject.bin');
    const project = read(bytes);
    projects++;
    modules += project.modules.length;
    macros += project.macros.length;
    for (const { code } of project.modules) lines += code ? code.split('\r\n').length : 0;
    const answer = withModule(bytes, { name: 'Recorded1', code: 'Sub Macro99()\r\nEnd Sub' });
    if (project.modules.some(({ kind }) => kind === 'form')) {
      assert.match(answer.ok ? '' : answer.why, /^Its macros have forms/);
      continue;
    }
    assert.ok(answer.ok, `${file.name}: ${answer.ok ? '' : answer.why}`);
    const [old, now] = [streamsOf(bytes), streamsOf(answer.bytes)];
    // The streams that adding a module rewrites. Those named __SRP_ and a number may vanish; the
    // others must come back byte for byte.
    const own = new Set(['PROJECT', 'PROJECTwm', 'VBA/dir', 'VBA/_VBA_PROJECT']);
    for (const [path, data] of old) {
      if (!own.has(path) && !/__SRP_\d+$/.test(path)) assert.equal(now.get(path), data, `${file.name}: ${path}`);
    }
    // A module written with its own code loses nothing that it kept.
    const first = project.modules.find(({ kind }) => kind === 'standard');
    if (first?.code == null) continue;
    const again = withModule(bytes, { name: first.name, code: first.code });
    // Whether the writer can hold this source: letters up to U+00FF in page 1252, plain ASCII in
    // another page. The writing must succeed exactly when this is so.
    const isPlain =
      /^[\x00-\xff]*$/.test(first.source!) && (project.codePage === 1252 || /^[\x00-\x7f]*$/.test(first.source!));
    assert.equal(again.ok, isPlain, `${file.name}: ${again.ok ? '' : again.why}`);
    const kept = again.ok ? read(again.bytes).modules.find(({ name }) => name === first.name)!.source! : '';
    // The lines are sorted on both sides, so an attribute may change its place but may not be lost
    // or doubled.
    if (again.ok) assert.deepEqual(kept.trimEnd().split('\r\n').sort(), first.source!.trimEnd().split('\r\n').sort());
  }
  // Totals over the whole corpus, so a module or macro that quietly stops being found shows up
  // here. They change with the set of files.
  assert.deepEqual([projects, modules, lines, macros], [9, 39, 931, 27]);
});
