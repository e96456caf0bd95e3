import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';

/** The engine's folders: each may import those after it. */
const ENGINE = [
  'save',
  'rail',
  'things',
  'tools',
  'display',
  'macro',
  'write',
  'calc',
  'formula',
  'read',
  'files',
  'numbers',
];

/** Inside the main process, likewise; its other modules may import any of these. */
const MAIN = ['operations', 'session', 'sheets', 'formats', 'clipboard'];

/** What the engine may not touch: it knows no disk, no network, no process and no clock of its own. */
const OUTSIDE = /^node:(fs|child_process|net|http|https|http2|dgram|os|process|timers|worker_threads|sqlite)\b/;

type Import = { readonly from: string; readonly to: string; readonly typeOnly: boolean };

const step = (order: readonly string[], from: string, to: string): boolean => {
  const [at, toward] = [order.indexOf(from), order.indexOf(to)];
  return at < 0 || toward < 0 || at <= toward;
};

/** The folder or module a file belongs to: "read" for "xlsx/read/sheet.ts", "index" for "main/index.ts". */
const part = (file: string, depth: number): string => (file.split('/')[depth] ?? '').replace(/\.ts$/, '');

/** Why a file of `src` may not import what it does, or null. Paths count from `src`, with "/" between folders. */
function importProblem({ from, to, typeOnly }: Import): string | null {
  const [layer, target] = [part(from, 0), part(to, 0)];
  if (to.startsWith('node:')) {
    if (layer === 'renderer' || layer === 'bridge') return 'the page has no modules of the system';
    return layer === 'xlsx' && OUTSIDE.test(to) ? 'the engine is pure' : null;
  }
  if (!/\.(ts|json)$/.test(to)) return 'the program runs without packages';
  if (to.startsWith('..')) return 'the program imports nothing outside src';
  switch (layer) {
    case 'hearthkit':
    case 'desktop':
      return target === layer ? null : `${layer} stands alone`;
    case 'bridge':
      if (target === 'bridge') return null;
      return target === 'xlsx' && typeOnly ? null : 'the bridge takes types from the engine and nothing else';
    case 'renderer':
      return target === 'renderer' || target === 'bridge' ? null : 'the page reaches the program through the bridge';
    case 'xlsx':
      if (target === 'hearthkit') return part(to, 1) === 'package' ? null : 'the engine uses only the package';
      if (target !== 'xlsx') return 'the engine knows nothing around it';
      return step(ENGINE, part(from, 1), part(to, 1)) ? null : 'the engine imports one way only';
    case 'main':
      if (target === 'renderer') return 'the page is reached through the bridge';
      if (target !== 'main') return null;
      return step(MAIN, part(from, 1), part(to, 1)) ? null : 'the main process imports one way only';
    default:
      return null;
  }
}

const STATEMENT = /^(import|export)\s+(type\s)?(?:[^'";]*?\bfrom\s*)?(['"])([^'"]+)\3/gm;
const CALL = /\bimport\(\s*(['"])([^'"]+)\1/g;

function importsOf(file: string, text: string): Import[] {
  const resolve = (name: string): string =>
    name.startsWith('.') ? join(dirname(file), name).split(sep).join('/') : name;
  return [
    ...Array.from(text.matchAll(STATEMENT), found => ({
      from: file,
      to: resolve(found[4]!),
      typeOnly: found[2] !== undefined,
    })),
    ...Array.from(text.matchAll(CALL), found => ({ from: file, to: resolve(found[2]!), typeOnly: false })),
  ];
}

test('a wrong import is found', () => {
  const text = `import type {\n  A,\n} from '../write/a.ts';\nimport './b.ts';\nexport { c } from "../../desktop/c.ts";\nexport const d = 'x';`;
  assert.deepEqual(importsOf('xlsx/read/x.ts', text), [
    { from: 'xlsx/read/x.ts', to: 'xlsx/write/a.ts', typeOnly: true },
    { from: 'xlsx/read/x.ts', to: 'xlsx/read/b.ts', typeOnly: false },
    { from: 'xlsx/read/x.ts', to: 'desktop/c.ts', typeOnly: false },
  ]);
  const cases: readonly [from: string, to: string, typeOnly: boolean, allowed: boolean][] = [
    ['xlsx/read/x.ts', 'xlsx/write/a.ts', true, false],
    ['xlsx/write/x.ts', 'xlsx/read/a.ts', false, true],
    ['xlsx/things/x.ts', 'xlsx/tools/a.ts', false, true],
    ['xlsx/tools/x.ts', 'xlsx/things/a.ts', false, false],
    ['xlsx/read/x.ts', 'hearthkit/package.ts', false, true],
    ['xlsx/read/x.ts', 'hearthkit/store.ts', false, false],
    ['xlsx/read/x.ts', 'node:fs', false, false],
    ['xlsx/files/x.ts', 'node:crypto', false, true],
    ['bridge/x.ts', 'xlsx/read/types.ts', true, true],
    ['bridge/x.ts', 'xlsx/read/tags.ts', false, false],
    ['renderer/grid/x.ts', 'bridge/names.ts', false, true],
    ['renderer/grid/x.ts', 'xlsx/read/types.ts', true, false],
    ['main/session/index.ts', 'main/operations/files.ts', true, false],
    ['main/operations/files.ts', 'main/session/index.ts', false, true],
    ['main/index.ts', 'desktop/window.ts', false, true],
    ['desktop/window.ts', 'bridge/types.ts', true, false],
    ['main/x.ts', '../test/shared.ts', false, false],
    ['main/x.ts', 'esbuild', false, false],
  ];
  for (const [from, to, typeOnly, allowed] of cases) {
    assert.equal(importProblem({ from, to, typeOnly }) === null, allowed, `${from} → ${to}`);
  }
});

test('every import goes the way the layers allow', () => {
  const src = join(dirname(dirname(fileURLToPath(import.meta.url))), 'src');
  const files = readdirSync(src, { recursive: true, encoding: 'utf8' })
    .filter(name => name.endsWith('.ts') && !name.endsWith('.test.ts'))
    .map(name => name.split(sep).join('/'));
  const problems = files
    .flatMap(file => importsOf(file, readFileSync(join(src, file), 'utf8')))
    .map(found => ({ found, why: importProblem(found) }))
    .filter(({ why }) => why !== null)
    .map(({ found, why }) => `${found.from} imports ${found.to}: ${why}`);
  assert.deepEqual(problems, []);
  assert.ok(files.length > 0, relative('.', src));
});

// ---- What is written in one place ---------------------------------------------------------------------------------------------

/** What a file may bind or list in its own way, and who knows how: everybody else asks there. */
const ASKED: readonly (readonly [written: RegExp, at: string])[] = [
  // A part made whole binds the prefix itself, in the very element.
  [/^(?!.*xmlns:r=).*[\s'"`]r:(?:id|embed|link)\b/m, 'xlsx/write/namespaces.ts'],
  [/<(?:\$\{\w+\})?(?:Relationship|Override|Default)\s/, 'xlsx/write/packagelists.ts'],
];

test('no writer takes a prefix for granted, or how a package lists its parts', () => {
  const src = join(dirname(dirname(fileURLToPath(import.meta.url))), 'src');
  const writers = ['write', 'tools', 'things', 'rail'].flatMap(folder =>
    readdirSync(join(src, 'xlsx', folder), { recursive: true, encoding: 'utf8' })
      .filter(name => name.endsWith('.ts') && !name.endsWith('.test.ts'))
      .map(name => ['xlsx', folder, ...name.split(sep)].join('/')),
  );
  const codeOf = (file: string): string => readFileSync(join(src, file), 'utf8').replace(COMMENT, '');
  const problems = writers.flatMap(file =>
    ASKED.flatMap(([written, at]) =>
      file !== at && written.test(codeOf(file)) ? `${file} does what ${at} is for` : [],
    ),
  );
  assert.deepEqual(problems, []);
  for (const [line, [written]] of [
    ['<drawing r:id="rId1"/>', ASKED[0]!],
    ['<Override PartName="a"/>', ASKED[1]!],
  ] as const) {
    assert.match(line, written);
  }
});

// ---- What is exported -------------------------------------------------------------------------------------------------------

const EXPORTED = /^export (?:async |abstract )?(?:const|let|function\*?|class|interface|type|enum) (\w+)/gm;
const EXPORT_LIST = /^export (?:type )?\{([^}]*)\}/gm;
const TAKEN = /^(?:import|export)\s([^'";]*?)\bfrom\s*['"](\.[^'"]+)['"]/gm;
const TAKEN_LATER = /\bimport\(\s*['"](\.[^'"]+)['"]\s*\)(?:\.(\w+))?/g;

/** Called by their names in programs kept as text: the one that a window begins with, and those that a test runs apart. */
const CALLED_IN_TEXT: ReadonlySet<string> = new Set(['src/bridge/page.ts install', 'src/main/disk.ts writeAtomically']);

/** The names in "A, type B as C": those they have where they come from, or those they are given. */
const namesIn = (list: string, given: boolean): string[] =>
  list
    .split(',')
    .map(one => one.trim().replace(/^type\s+/, ''))
    .filter(one => one !== '')
    .map(one => one.split(/\s+as\s+/).at(given ? -1 : 0)!);

const COMMENT = /\/\*[\s\S]*?\*\/|^\s*\/\/.*$/gm;

/** What files take from others, as "file name"; a module that is taken whole stands there by itself. */
function takenBy(texts: ReadonlyMap<string, string>): ReadonlySet<string> {
  const taken = new Set<string>();
  for (const [file, text] of texts) {
    const from = (name: string): string => join(dirname(file), name).split(sep).join('/');
    for (const [, what = '', name = ''] of text.matchAll(TAKEN)) {
      if (what.includes('*')) taken.add(from(name));
      for (const one of namesIn(/\{([^}]*)\}/.exec(what)?.[1] ?? '', false)) taken.add(`${from(name)} ${one}`);
    }
    for (const [, name = '', one] of text.matchAll(TAKEN_LATER)) taken.add(one ? `${from(name)} ${one}` : from(name));
  }
  return taken;
}

/**
 * The exports of the program that have no use in it, as "file name": no other file takes them, or only tests and scripts do
 * and their own file does not need them either.
 */
function unusedExports(texts: ReadonlyMap<string, string>): string[] {
  const program = new Map([...texts].filter(([file]) => file.startsWith('src/') && !file.endsWith('.test.ts')));
  const [used, tried] = [takenBy(program), takenBy(texts)];
  return Array.from(program).flatMap(([file, text]) => {
    if (used.has(file)) return [];
    const names = [
      ...Array.from(text.matchAll(EXPORTED), found => found[1]!),
      ...Array.from(text.matchAll(EXPORT_LIST), found => namesIn(found[1]!, true)).flat(),
    ];
    const code = text.replace(COMMENT, '');
    const isNeeded = (name: string): boolean => code.split(new RegExp(`\\b${name}\\b`)).length > 2;
    const isTried = (name: string): boolean => tried.has(file) || tried.has(`${file} ${name}`);
    return names
      .filter(name => !used.has(`${file} ${name}`) && !(isTried(name) && isNeeded(name)))
      .map(name => `${file} ${name}`)
      .filter(name => !CALLED_IN_TEXT.has(name));
  });
}

test('what is exported is used by another file, and not by tests alone', () => {
  const small = new Map([
    ['src/a.ts', 'export const used = 1;\nexport type Left = 2;\nexport { b as c, d };'],
    ['src/b.ts', "import {\n  d,\n  type used as mine,\n} from './a.ts';\nexport function alone() {}"],
    ['src/c.ts', 'export const needed = 1;\n/** Not needed. */\nexport const tried = needed;'],
    ['src/c.test.ts', "import { needed, tried } from './c.ts';"],
    ['src/d.ts', "const later = await import('./e.ts');"],
    ['src/e.ts', 'export const whole = 1;'],
    ['test/f.ts', "import * as all from '../src/d.ts';\nexport const own = 1;"],
  ]);
  assert.deepEqual(unusedExports(small), ['src/a.ts Left', 'src/a.ts c', 'src/b.ts alone', 'src/c.ts tried']);

  const root = dirname(dirname(fileURLToPath(import.meta.url)));
  const files = ['src', 'test', 'bench', 'scripts'].flatMap(folder =>
    readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' })
      .filter(name => /\.[jt]s$/.test(name))
      .map(name => `${folder}/${name.split(sep).join('/')}`),
  );
  assert.deepEqual(unusedExports(new Map(files.map(file => [file, readFileSync(join(root, file), 'utf8')]))), []);
});
