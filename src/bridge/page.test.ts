/*
 * Exercises the page's end of the bridge against a fake channel, so no window or main process is
 * needed. The tests make the page object over that channel, call it with untyped values and
 * compare what the channel recorded with what should have crossed. Events go the other way, from
 * the fake's send to the callbacks the page registered. Two further tests cover the answering
 * side, where surplus arguments are cut, and the bundled text run in a bare context. Each test
 * makes its own channel, so no recorded calls are shared between them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { runInNewContext } from 'node:vm';
import { buildSync } from 'esbuild';
import { answersBeside } from '../../test/answers.ts';
import { EVENTS } from './events.ts';
import { answersOf } from './handlers.ts';
import { OPERATIONS } from './operations.ts';
import { type PageChannel, type Qor, qorOver, qorPrintOver } from './page.ts';
import { preloadText } from './preload.ts';

type Sent = { readonly channel: string; readonly args: readonly unknown[] };

/** A channel that remembers what crosses, as JSON would carry it, and lets the test send events. */
function fakeChannel() {
  const sent: Sent[] = [];
  const listeners: { readonly channel: string; readonly listener: (payload: unknown) => void }[] = [];
  const channel: PageChannel = {
    // The JSON round trip makes this fake strict: a cyclic value or a bigint that got past the
    // coercion makes the ask reject, and undefined or a function in the argument list turns into
    // null. It also rebuilds the list as a copy, so later changes to the arguments don't alter the
    // record.
    ask: async (name, args) => {
      sent.push({ channel: name, args: JSON.parse(JSON.stringify(args)) as unknown[] });
      return name === 'rows' ? [] : { ok: false, why: 'That workbook is no longer open.' };
    },
    // Arguments are kept exactly as given here, with no JSON pass, so a comparison sees the very
    // values the rules returned.
    tell: (name, args) => {
      sent.push({ channel: name, args });
    },
    hear: (name, listener) => {
      listeners.push({ channel: name, listener });
    },
  };
  // Listeners run synchronously and in the order they registered, so a test can check its results
  // straight after sending. Leaving out the payload delivers undefined.
  const send = (name: string, payload?: unknown) => {
    for (const heard of listeners) if (heard.channel === name) heard.listener(payload);
  };
  return { channel, sent, send };
}

const ALL = Object.keys(OPERATIONS);

/** Whatever a page's script may pass, whatever the types say. */
type Anything = Readonly<Record<string, (...given: unknown[]) => Promise<unknown>>>;

/**
 * JSON.stringify throws on this value. The table below expects null in its place, both as a whole
 * argument (sort) and nested in a list (formatMany).
 */
const cyclic: Record<string, unknown> = {};
cyclic['self'] = cyclic;

/**
 * Turning this into a string throws, so a text rule has to survive that; the cell row expects ''
 * for it.
 */
const throwing = {
  toString() {
    throw new Error('no');
  },
};

/**
 * Each row holds an operation, what the page passes and the full list that must cross.
 * Whole-number handling differs by operation: jump cuts 2.9 to 2 and -1.5 to -1, whereas addSheet
 * answers 1.5 with -1, the same as for a missing place. Long input is cut, not refused: 300
 * characters become 255 for find, and 45 formats become 40. A null in the last column may also
 * stand for undefined, since the fake channel's JSON pass makes them alike.
 */
const CASES: readonly (readonly [name: string, given: readonly unknown[], crossed: readonly unknown[]])[] = [
  ['about', ['ignored'], []],
  ['changes', [], [0]],
  ['changes', ['abc'], [0]],
  ['changes', ['3'], [3]],
  ['changes', [Symbol('id')], [0]],
  ['openRecent', [null], ['']],
  ['cell', [1, '2', throwing], [1, 2, '']],
  ['cell', [1, {}, 0], [1, 0, '']],
  ['rows', [1, 0, 0, 'x'], [1, 0, 1, 1]],
  ['sheet', [1, 0, 0], [1, 0, 1, 0]],
  ['jump', [1, 0, 2.9, -1.5, 'up'], [1, 0, 2, -1, 'up']],
  ['addSheet', [1, 1.5], [1, -1]],
  ['addSheet', [1, '2'], [1, 2]],
  ['addSheet', [1], [1, -1]],
  ['type', [1, 0, 'A1', 0], [1, 0, 'A1', '0', null]],
  ['type', [1, 0, 'A1', '=1', { array: 'E1:E3', other: 1 }], [1, 0, 'A1', '=1', { array: 'E1:E3' }]],
  ['find', [1, 0], [1, '']],
  ['find', [1, 'x'.repeat(300)], [1, 'x'.repeat(255)]],
  ['books', [1, 0, 'A1', 'b'.repeat(25), null], [1, 0, 'A1', 'b'.repeat(20), null]],
  ['renameSheet', [1, 0, 'n'.repeat(150)], [1, 0, 'n'.repeat(100)]],
  ['formatMany', [1, 0, 'A1', Array(45).fill(['bold', true])], [1, 0, 'A1', Array(40).fill(['bold', true])]],
  ['formatMany', [1, 0, 'A1', 'bold'], [1, 0, 'A1', []]],
  [
    'formatMany',
    [1, 0, 'A1', [null, [7, cyclic]]],
    [
      1,
      0,
      'A1',
      [
        ['', null],
        ['7', null],
      ],
    ],
  ],
  ['sort', [1, 0, 'A1', { keys: [1], each: () => 1 }], [1, 0, 'A1', { keys: [1] }]],
  ['sort', [1, 0, 'A1', cyclic], [1, 0, 'A1', null]],
  ['sort', [1, 0, 'A1'], [1, 0, 'A1', null]],
  ['setLock', [1, 'never crosses'], [1]],
  ['fullScreen', [], [null]],
  ['fullScreen', [false], [false]],
  ['fullScreen', ['yes'], [null]],
  ['format', [1, 0, 'A1', 'bold', false], [1, 0, 'A1', 'bold', false]],
  ['format', [1, 0, 'A1', 'fontSize', 12], [1, 0, 'A1', 'fontSize', 12]],
  ['format', [1, 0, 'A1', 'fill', undefined], [1, 0, 'A1', 'fill', '']],
  ['rowsChange', [1, 0, '1:2', { height: '20', fit: 1, hidden: false, x: 1 }], [1, 0, '1:2', { hidden: false }]],
  ['rowsChange', [1, 0, '1:2', null], [1, 0, '1:2', {}]],
  ['resolveFonts', [1, { Calibri: true, Arial: 1 }], [1, { Calibri: true, Arial: false }]],
  ['resolveFonts', [1, JSON.parse('{"__proto__":true}')], [1, JSON.parse('{"__proto__":true}')]],
  ['resolveFonts', [1, ['Calibri']], [1, {}]],
  ['trace', [1, 0, 'A1', 'anything'], [1, 0, 'A1', 'reads']],
  ['fill', [1, 0, 'A1', 'right'], [1, 0, 'A1', 'right']],
  ['lines', [1, 0, 'columns', 2.5, '3', 1], [1, 0, 'row', 2, 3, false]],
  ['decimals', [1, 0, 'A1', 'A1', '1'], [1, 0, 'A1', 'A1', -1]],
  ['outline', [1, 0, '', { how: 'clear' }], [1, 0, null, { how: 'clear' }]],
  ['paste', [1, 0, 'A1'], [1, 0, 'A1', 'all']],
  ['saveCopy', [1], [1, 'workbook', 0]],
  ['thingFill', [1, 0, 5, null], [1, 0, 5, null]],
  ['setName', [1, 0, { name: 'x' }], [1, '0', { name: 'x' }]],
  ['startRecording', [1, 'x'], [1, 0]],
];

test('every argument is coerced to a plain value before it crosses', async () => {
  const { channel, sent } = fakeChannel();
  const qor = qorOver(channel) as unknown as Anything;
  for (const [name, given, crossed] of CASES) {
    await qor[name]!(...given);
    // Reads the latest crossing, so each call must be awaited before the next. The message prints
    // types, not values, because some values in the table throw when made into text.
    assert.deepEqual(sent.at(-1)?.args, crossed, `${name}(${given.map(value => typeof value).join(', ')})`);
  }
});

test('no value of a page makes a coercion fail', async () => {
  const { channel } = fakeChannel();
  const qor = qorOver(channel) as unknown as Anything;
  // Any property read on this proxy throws, including the toJSON lookup of JSON.stringify, so it
  // can't cross uncoerced.
  const trap = new Proxy({}, { get: () => assert.fail('read'), ownKeys: () => ['a'] });
  const clever = [Symbol('x'), 10n, cyclic, throwing, trap, Object.create(null), [throwing], () => 1, Number.NaN];
  for (const name of ALL) {
    // Six copies put the value in front of each of an operation's first six rules; places beyond
    // its rules are ignored. A throw in a rule or in the channel rejects the awaited call and
    // fails the test.
    for (const value of clever) await qor[name]!(...Array(6).fill(value));
  }
});

test('the page is given every operation and event, frozen, and nothing else', () => {
  const { channel } = fakeChannel();
  const qor = qorOver(channel);
  // Comparing sorted names catches a missing member as well as an extra one.
  assert.deepEqual(Object.keys(qor).sort(), [...ALL, ...Object.keys(EVENTS)].sort());
  assert.ok(Object.isFrozen(qor));
});

test('an event reaches every callback with its payload, or an empty record', () => {
  const { channel, send } = fakeChannel();
  const qor = qorOver(channel);
  const heard: unknown[] = [];
  qor.onMenuAction(payload => heard.push(['first', payload]));
  qor.onMenuAction(payload => heard.push(['second', payload]));
  qor.onNotice(payload => heard.push(payload));
  qor.onFullScreenChanged(on => heard.push(on));
  send('qor:menu-action', { action: 'save' });
  // Sent without a payload, yet the callback must receive {}, so page code can read fields from it
  // without a check.
  send('qor:notice');
  send('qor:full-screen-changed', true);
  assert.deepEqual(heard, [['first', { action: 'save' }], ['second', { action: 'save' }], {}, true]);
});

test("the print window's bridge has its four operations", async () => {
  const { channel, sent } = fakeChannel();
  const print = qorPrintOver(channel) as unknown as Anything;
  assert.deepEqual(Object.keys(print).sort(), ['chart', 'drawn', 'going', 'job', 'picture']);
  await print['chart']!('2', null, 30);
  // A message is told, not asked: the call returns undefined at once, with no promise to await.
  // The omitted second argument still crosses, as ''.
  assert.equal(print['drawn']!('3'), undefined);
  assert.deepEqual(sent, [
    { channel: 'chart', args: [2, 0, 30] },
    { channel: 'drawn', args: [3, ''] },
  ]);
});

test('a request is answered by the handler of its name, with no more arguments than the table names', () => {
  // The handler reports how many arguments reached it. Three are sent and find takes two, so more
  // must come back false.
  const answer = answersOf(answersBeside({ find: (...sent) => ({ hits: [], more: sent.length > 2 }) }));
  assert.deepEqual(answer('find', [1, 'x', 'smuggled']), { hits: [], more: false });
  assert.throws(() => answer('nothing', []), /nothing answers nothing/);
});

test('the built text installs the object in a page that has nothing but a channel', async () => {
  const built = buildSync({
    entryPoints: ['src/bridge/page.ts'],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'calvoraBridge',
  });
  // The page object starts empty and becomes the global object of the new context, so whatever the
  // script defines globally shows up as a property of it.
  const { channel, sent } = fakeChannel();
  const page: { qor?: Qor } = {};
  runInNewContext(`(${preloadText(built.outputFiles[0]!.text, 'qor')})`, page)(channel);
  await page.qor!.undo(4, 17);
  // Strict equality also compares prototypes, and arrays made inside the context have a different
  // Array. This holds because the fake channel's JSON pass rebuilds the arguments in the test's
  // own realm.
  assert.deepEqual(sent, [{ channel: 'undo', args: [4, 17] }]);
  assert.equal(Object.getOwnPropertyDescriptor(page, 'qor')?.writable, false);
  // The bundle assigns its exports to this name, which must stay local to the wrapping function
  // and not become a global of the page.
  assert.equal('calvoraBridge' in page, false);
});
