/** Things on the sheet in the whole program: dragged and sized at several zooms, refused, swapped, kept after a save. */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { sheetXml } from '../../../test/book.ts';
import { png } from '../../../test/corpus-maker/image.ts';
import { bookBytes, relsXml } from '../../../test/package.ts';
import { startAtWork } from '../../../test/program.ts';
import type { ActionName } from '../../bridge/actions.ts';

const RELATED = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const row = (r: number, ...values: readonly (string | number)[]): string =>
  `<row r="${r}">${values.map((value, at) => `<c r="${'ABC'[at]}${r}"${typeof value === 'string' ? ' t="str"' : ''}><v>${value}</v></c>`).join('')}</row>`;
/** Two rows and a column stay in place, and column D is hidden. */
const sheet = (lock = ''): string =>
  `<worksheet xmlns:r="${RELATED}"><sheetViews><sheetView workbookViewId="0"><pane xSplit="1" ySplit="2" topLeftCell="B3" activePane="bottomRight" state="frozen"/></sheetView></sheetViews><sheetFormatPr defaultRowHeight="15"/><cols><col min="4" max="4" width="9" hidden="1" customWidth="1"/></cols><sheetData>${row(1, 'Item', 'Sales')}${row(2, 'Pens', 5)}${row(3, 'Ink', 7)}</sheetData>${lock}</worksheet>`;
const BOOK = bookBytes({ sheets: { Free: sheet(), Locked: sheet('<sheetProtection sheet="1" objects="1"/>') } });

const { hands, open, leave, program, documents } = await startAtWork();
after(leave);
const { run, until, press, pressCell, key } = hands;
const { driver } = program.window;

type Box = { readonly left: number; readonly top: number; readonly width: number; readonly height: number };
/** The thing's box in the pane that shows all of it, in whole pixels. */
const boxOf = (selector: string): Promise<Box> =>
  run(`(() => {
    const all = [...document.querySelectorAll(${JSON.stringify(selector)})].map(one => one.getBoundingClientRect());
    const { left, top, width, height } = all.at(-1);
    return { left: Math.round(left), top: Math.round(top), width: Math.round(width), height: Math.round(height) };
  })()`);
const THING = '#grid .g-thing';

async function drag(from: Box, dx: number, dy: number, form?: () => Promise<void>): Promise<void> {
  const [x, y] = [Math.round(from.left + from.width / 2), Math.round(from.top + from.height / 2)];
  const mouse = (kind: 'move' | 'down' | 'up', share: number) =>
    driver.mouse({ kind, x: Math.round(x + dx * share), y: Math.round(y + dy * share) });
  await mouse('move', 0);
  await mouse('down', 0);
  await mouse('move', 0.5);
  await mouse('move', 1);
  await form?.();
  await mouse('up', 1);
}

/** The thing comes to lie there, and stays once the change has been answered. */
async function lies(there: Box, words: string): Promise<void> {
  for (let looks = 0; looks < 50 && !isDeepStrictEqual(await boxOf(THING), there); looks++) await pause(100);
  await pause(300);
  assert.deepEqual(await boxOf(THING), there, words);
}

const changes = (): Promise<string[]> => run('__calvora.changes.map(({ what }) => what)');
const settled = (count: number): Promise<unknown> =>
  until(`document.querySelector('#grid .g-thing-frame .g-thing-handle') && __calvora.changes.length === ${count}`);

async function withMenu(button: string, item: string): Promise<void> {
  await press('#tab-add');
  await press(button);
  await until(`document.querySelector('#fmt-menu [data-action="${item}"]')`);
  await press(`#fmt-menu [data-action="${item}"]`);
}

test('a shape follows the pointer at every zoom, over the pinned edge too, and stays where it was dropped', async () => {
  for (const zoom of [75, 150, 100]) {
    const sheets = { Free: sheet().replace('<sheetView ', `<sheetView zoomScale="${zoom}" `) };
    await open(`At ${zoom}.xlsx`, bookBytes({ sheets }));
    await pressCell(5, 5);
    await withMenu('#rb-shape', 'shape-oval');
    await settled(1);
    const before = await boxOf(THING);
    let during: Box | null = null;
    await drag(before, -45, -30, async () => {
      await run('new Promise(requestAnimationFrame)');
      await run('new Promise(requestAnimationFrame)');
      during = await boxOf(THING);
    });
    const there = { ...before, left: before.left - 45, top: before.top - 30 };
    assert.deepEqual(during, there, `dragged at ${zoom}%`);
    await lies(there, `dropped at ${zoom}%`);
    await drag(there, 45, 30);
    await lies(before, `and back at ${zoom}%`);
  }
});

test('each handle moves its own edges, and a trembling hand or Escape none', async () => {
  const names = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w'];
  for (const name of names) {
    const before = await boxOf(THING);
    await until(`document.querySelector('#grid .g-thing-${name}')`);
    await drag(await boxOf(`#grid .g-thing-${name}`), 12, 9);
    const moves = (side: string, by: number): number => (name.includes(side) ? by : 0);
    const there = {
      left: before.left + moves('w', 12),
      top: before.top + moves('n', 9),
      width: before.width + moves('e', 12) - moves('w', 12),
      height: before.height + moves('s', 9) - moves('n', 9),
    };
    await lies(there, name);
  }
  const [before, said] = [await boxOf(THING), await changes()];
  await drag(before, 2, -2);
  await drag(before, 60, 60, () => key('Escape'));
  await lies(before, 'a trembling hand, and Escape');
  assert.deepEqual(await changes(), said);
});

/** One command of each module that works on the chosen cells. */
const ON_CELLS: readonly ActionName[] = [
  ...(['fmt-bold', 'fmt-places-more', 'fmt-fills', 'fmt-width', 'looks-open', 'copy-look', 'fmt-join'] as const),
  ...(['empty', 'fill-down', 'paste', 'paste-values', 'quick-total', 'ticks-on', 'chars-open'] as const),
  ...(['rows-height', 'rows-hide', 'cols-fit', 'lines-rows-delete', 'lines-cols-insert', 'bundle-rows'] as const),
  ...(['sort-az', 'sift-buttons', 'sort-open', 'rules-open', 'split-open', 'books-vat', 'numbers-rank'] as const),
  ...(['link-open', 'note-open', 'comment-open', 'trace-reads', 'stepper-open', 'watch-add'] as const),
  ...(['print-area-set', 'break-put', 'pin-here', 'split-here', 'zoom-fit'] as const),
];
const ON_CELLS_BY_KEY = [
  ['v', { ctrl: true }],
  ['1', { ctrl: true }],
  ['-', { ctrl: true }],
  [';', { ctrl: true }],
  ['ArrowDown', { alt: true }],
  ['Backspace', { alt: true }],
] as const;

test('cells are never copied or changed for the thing that is chosen over them', async () => {
  const name = await run<string>('__calvora.grid.chosenThing().name');
  for (const [letter, said] of [
    ['c', `Copying ${name} is not built yet`],
    ['x', `Cutting ${name} is not built yet`],
  ] as const) {
    await key(letter, { ctrl: true });
    await until(`document.getElementById('edit-note-text').textContent.startsWith('${said}')`);
    assert.equal(await run('__calvora.copying'), null);
  }
  const before = await changes();
  const isRefused = async (what: string, ask: () => unknown): Promise<void> => {
    await run(`document.getElementById('note-close').click()`);
    await ask();
    const said = `document.getElementById('edit-note-text').textContent.startsWith('${name} is chosen, not the cells')`;
    await until(said).catch(() => assert.fail(`${what} says nothing of ${name}`));
    assert.deepEqual(await changes(), before, what);
  };
  for (const action of ON_CELLS) {
    await isRefused(action, () => program.window.send('qor:menu-action', { action }));
  }
  for (const [pressed, form] of ON_CELLS_BY_KEY)
    await isRefused(`${JSON.stringify(form)} ${pressed}`, () => key(pressed, form));
  await isRefused('the bar', () => press('#cellbar-text'));
  // A right-click on a cell is about that cell.
  await pressCell(3, 2, { button: 'right' });
  await press('#lines-menu [data-action="copy"]');
  await until('__calvora.copying?.area.top === 3');
  assert.equal(await run('__calvora.grid.chosenThing()'), null);
  await key('Escape');
});

test('whatever chooses cells lets go of the thing, or the next key would still be its', async () => {
  const isGone = '__calvora.grid.chosenThing() === null';
  for (const [pressed, form] of [
    ['Home', { ctrl: true }],
    ['a', { ctrl: true }],
    [' ', { ctrl: true }],
    ['PageDown', { alt: true }],
    ['Tab', {}],
  ] as const) {
    await press(THING);
    await until(`!(${isGone})`);
    await key(pressed, form);
    await until(isGone).catch(() => assert.fail(`${JSON.stringify(form)} ${pressed} leaves the thing chosen`));
    await key('Home', { ctrl: true });
  }
});

test('a right-click on a thing, and the keys for it, open a menu of its own', async () => {
  const items = `[...document.querySelectorAll('#lines-menu .cv-tab-menu-item')].map(item => item.textContent).join('|')`;
  const opens = async (own: string) => {
    await until(`__calvora.linesMenu === 'thing'`);
    assert.equal(await run(items), own);
  };
  const shape = 'Its words…|Theme colour|Take it away';
  await press(THING, { button: 'right' });
  await opens(shape);
  await press('#lines-menu [data-action="thing-fill-c00000"]');
  await until('__calvora.linesMenu === null');
  await key('F10', { shift: true });
  await opens(shape);
  assert.equal(await run(`document.querySelector('#lines-menu [aria-pressed="true"]')?.title`), 'Dark red');
  await key('Escape');
  assert.notEqual(await run('__calvora.grid.chosenThing()'), null);
  await key('z', { ctrl: true });
});

test('a shape put on at a cell out of sight is brought into sight', async () => {
  await pressCell(3, 2);
  await run('__calvora.grid.scrollTo({ row: 300, col: 3 })');
  program.window.send('qor:menu-action', { action: 'shape-box' });
  await until('__calvora.grid.chosenThing() && __calvora.grid.visible.r0 < 9');
  await key('z', { ctrl: true });
  await until('__calvora.grid.chosenThing() === null');
});

test('saved and opened again, things lie where they lay', async () => {
  await hands.dragCells([1, 1], [3, 2]);
  await withMenu('#rb-chart', 'chart-column');
  await until(`__calvora.grid.chosenThing()?.kind === 'chart'`);
  const boxes = () => run(`__calvora.sheetView.things.map(({ from, to, name }) => [name, from, to])`);
  const before = await boxes();
  await key('s', { ctrl: true });
  await until('__calvora.dirty === false && __calvora.acting === 0');
  const bytes = readFileSync(join(documents, 'At 100.xlsx'));
  await open('Again.xlsx', bytes);
  assert.deepEqual(await boxes(), before);
});

test('another picture shows its own image, though it has the number of one undone', async () => {
  await open('Pictures.xlsx', BOOK);
  const image = () => run<string>(`document.querySelector('#grid .g-pic img')?.src ?? ''`);
  const paths = (
    [
      [255, 0, 0],
      [0, 0, 255],
    ] as const
  ).map((colour, at) => {
    const path = join(documents, `${at}.png`);
    writeFileSync(
      path,
      png(20, 20, () => colour),
    );
    return path;
  });
  const seen: string[] = [];
  for (const path of paths) {
    await pressCell(5, 5);
    await press('#tab-add');
    await press('#rb-picture');
    await program.pick(path);
    await until(`document.querySelector('#grid .g-pic img')?.complete`);
    seen.push(await image());
    await key('z', { ctrl: true });
    await until(`document.querySelector('#grid .g-pic') === null`);
  }
  assert.notEqual(seen[0], seen[1]);
});

test('on a locked sheet a thing stays where it is, and the reason is said', async () => {
  await open('Locked.xlsx', BOOK);
  await press('#sheet-tabs [data-index="1"]');
  await until('__calvora.sheet === 1 && __calvora.sheetView && __calvora.grid.visible');
  await pressCell(5, 5);
  await withMenu('#rb-shape', 'shape-box');
  await until(`document.getElementById('edit-note-text').textContent.includes('This sheet is locked')`);
  assert.equal(await run(`document.querySelectorAll('.g-thing, .g-thing-frame').length`), 0);
});

test('what is typed with a shape chosen goes into it, and a key through the cells leaves it', async () => {
  await open('Words.xlsx', BOOK);
  for (const [typed, says] of [
    ['Up by 5', 'Up by 5'],
    ['!', 'Up by 5!'],
  ] as const) {
    if (typed === '!') await pressCell(6, 5);
    else {
      await pressCell(5, 5);
      await withMenu('#rb-shape', 'shape-box');
      await settled(1);
    }
    await hands.write(typed);
    await until(`document.getElementById('worder-words')?.value === ${JSON.stringify(says)}`);
    await key('Enter', { ctrl: true });
    await until(`document.getElementById('worder').hidden`);
    await until(`document.querySelector('#grid .g-thing').textContent === ${JSON.stringify(says)}`);
  }
  await key('Home');
  await until('__calvora.grid.chosenThing() === null');
  // Without a mouse it is chosen by the name that the Name Box showed for it.
  const name = await run<string>('__calvora.sheetView.things[0].name');
  await press('#cellbar-ref');
  await hands.write(name.toLowerCase());
  await key('Enter');
  await until(`__calvora.grid.chosenThing()?.name === ${JSON.stringify(name)}`);
});

test('who goes to cells by their name lets go of the thing, and types into them', async () => {
  await open('Gone to.xlsx', BOOK);
  await withMenu('#rb-shape', 'shape-oval');
  await settled(1);
  await key('g', { ctrl: true });
  await hands.write('B3:B4');
  await hands.keys('Enter');
  await until(`__calvora.range.name === 'B3:B4' && document.activeElement.id === 'grid'`);
  assert.equal(await run('__calvora.grid.chosenThing()'), null);
  await hands.keys('9', 'Enter');
  await until(`__calvora.changes[0].ref === 'B3' && __calvora.changes[0].now === '9'`);
});

test('who presses a slicer is told where it can be chosen in', async () => {
  const RELS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
  const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006';
  const cache = 'pivotCache/pivotCacheDefinition1.xml';
  const corner = (at: number) => `<xdr:col>${at}</xdr:col><xdr:row>${at}</xdr:row>`;
  const frame = `<xdr:graphicFrame><xdr:nvGraphicFramePr><xdr:cNvPr id="3" name="Region"/></xdr:nvGraphicFramePr><a:graphic><a:graphicData uri="x"><sle:slicer xmlns:sle="x" name="Region"/></a:graphicData></a:graphic></xdr:graphicFrame><a:ext cx="1200000" cy="1200000"/>`;
  const parts = {
    'xl/worksheets/_rels/sheet1.xml.rels': relsXml([
      ['d', 'drawing', '../drawings/drawing1.xml'],
      ['s', 'slicer', '../slicers/slicer1.xml'],
    ]),
    'xl/drawings/drawing1.xml': `<xdr:wsDr xmlns:xdr="${DRAWING}/spreadsheetDrawing" xmlns:a="${DRAWING}/main"><xdr:twoCellAnchor><xdr:from>${corner(1)}</xdr:from><xdr:to>${corner(6)}</xdr:to>${frame}</xdr:twoCellAnchor></xdr:wsDr>`,
    'xl/slicers/slicer1.xml':
      '<slicers><slicer name="Region" cache="S" caption="Region" rowHeight="190500"/></slicers>',
    'xl/slicerCaches/slicerCache1.xml':
      '<slicerCacheDefinition name="S" sourceName="Region"><data><tabular pivotCacheId="7"><items><i x="0" s="1"/></items></tabular></data></slicerCacheDefinition>',
    [`xl/${cache}`]:
      '<pivotCacheDefinition><cacheFields><cacheField name="Region"><sharedItems><s v="West"/></sharedItems></cacheField></cacheFields><x14:pivotCacheDefinition pivotCacheId="7"/></pivotCacheDefinition>',
  };
  const sheets = { Board: sheetXml({ A1: 1 }, `<drawing xmlns:r="${RELS}" r:id="d"/>`) };
  const relates = [
    ['slicerCache', 'slicerCaches/slicerCache1.xml'],
    ['pivotCacheDefinition', cache],
  ] as const;
  await open('Sliced.xlsx', bookBytes({ sheets, parts, relates }));
  await until(`document.querySelector('.g-group')`);
  await hands.press('.g-group');
  await until(`document.getElementById('edit-note-text').textContent.startsWith('Region shows what is chosen in it.')`);
});

test('a shape that is linked to a place leads there, and is chosen with Ctrl', async () => {
  const RELS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
  const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006';
  const corner = (at: number) => `<xdr:col>${at}</xdr:col><xdr:row>${at}</xdr:row>`;
  const named = '<xdr:cNvPr id="3" name="Next"><a:hlinkClick r:id="k"/></xdr:cNvPr>';
  const form = '<a:prstGeom prst="rect"/><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill><a:ln><a:noFill/></a:ln>';
  const leads = relsXml([['k', 'hyperlink', "#'Page%20two'!C4"]]);
  const parts = {
    'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['d', 'drawing', '../drawings/drawing1.xml']]),
    'xl/drawings/_rels/drawing1.xml.rels': leads,
    'xl/drawings/drawing1.xml': `<xdr:wsDr xmlns:xdr="${DRAWING}/spreadsheetDrawing" xmlns:a="${DRAWING}/main" xmlns:r="${RELS}"><xdr:twoCellAnchor><xdr:from>${corner(1)}</xdr:from><xdr:to>${corner(4)}</xdr:to><xdr:sp><xdr:nvSpPr>${named}</xdr:nvSpPr><xdr:spPr>${form}</xdr:spPr></xdr:sp></xdr:twoCellAnchor></xdr:wsDr>`,
  };
  const sheets = { One: sheetXml({ A1: 1 }, `<drawing xmlns:r="${RELS}" r:id="d"/>`), 'Page two': sheetXml({ A1: 2 }) };
  await open('Led.xlsx', bookBytes({ sheets, parts }));
  await until(`document.querySelector('.g-thing')`);
  await hands.press('.g-thing', { ctrl: true });
  await until('__calvora.grid.chosenThing()');
  assert.equal(await run('__calvora.sheet'), 0);
  await hands.press('.g-thing');
  await until(`__calvora.sheet === 1 && __calvora.range?.name === 'C4'`);
});
