/*
 * Feeds broken markup to the readers, which must make something of any text rather than throw.
 * Both tests go through readAsAnything, which hands one text to each reader in turn, whatever part
 * it came from, and drops the answers. The first test gives it tags that never close and limits
 * the time; the second damages small parts of real workbooks.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { spreadTest } from '../../../test/shared.ts';
import { sheetThings } from '../../../test/sheetthings.ts';
import { readDetails } from './details.ts';
import { notesOf, threadsOf } from './drawings.ts';
import { sheetLayout } from './geometry.ts';
import { looks, readTheme } from './looks.ts';
import { textOf } from './parts.ts';
import { readRich } from './rich.ts';
import { cellsOf, scanSheet } from './sheet.ts';
import { readSharedStrings } from './strings.ts';
import { readStyles } from './styles.ts';
import type { PartSource } from './workbook.ts';
import { openWorkbook } from './workbook.ts';

/**
 * Leads to the same part three times, as drawing, comments and threaded comments. The id d is the
 * one sheetThings is given.
 */
const drawing =
  '<Relationships><Relationship Id="d" Type="x/drawing" Target="/part"/><Relationship Id="c" Type="x/comments" Target="/part"/><Relationship Id="t" Type="x/threadedComment" Target="/part"/></Relationships>';

/** Reads a text as every kind of part it could be. None of the readers may throw, whatever it holds. */
function readAsAnything(text: string): void {
  const sheet = scanSheet(text);
  for (const row of sheet.rows) cellsOf(text, row);
  sheetLayout(sheet);
  readSharedStrings(text);
  looks(readStyles(text), readTheme(text));
  readRich({ metadata: text, value: text, structure: text, others: 0 });
  readDetails(text, text);
  // A package in which every part exists: a name ending in .rels gets the relationships, any other
  // the text under test.
  const pkg: PartSource = {
    has: () => true,
    read: name => new TextEncoder().encode(name.endsWith('.rels') ? drawing : text),
  };
  sheetThings(pkg, 'sheet', 'd');
  notesOf(pkg, 'sheet');
  threadsOf(pkg, 'sheet');
}

test('a part full of elements that are never closed is read in one go', () => {
  const cases: readonly [string, string][] = [
    ['<worksheet><sheetData>', '<row><c><v>1'],
    ['<worksheet><sheetData><row>', '<c><v>'],
    ['<worksheet><sheetData><row><c>', '<v><f><is>'],
    ['<sst><si>', '<r><rPr><t>'],
    ['<sst>', '<si><t>'],
    ['<styleSheet><fonts><font></fonts><cellXfs>', '<xf><alignment>'],
    ['<comments><commentList>', '<comment ref="A1"><text><t>'],
    ['<t>', '<threadedComment ref="A1" id="1"><text>'],
    ['<wsDr>', '<twoCellAnchor><from><sp><txBody><p><t>'],
    ['<rvData>', '<rv><v>'],
  ];
  // Processor time counts in microseconds, so the bound below is 20 seconds of work, not of
  // waiting.
  const start = process.cpuUsage();
  for (const [before, unit] of cases) readAsAnything(before + unit.repeat(40_000));
  // A second or two of work in all; read again for every element, each would take half a minute and more.
  assert.ok(process.cpuUsage(start).user < 20_000_000);
});

spreadTest('no damage to a part makes a reader fail', files => {
  // With a fixed seed the same files in the same order are damaged in the same places on each run.
  // The mask keeps 31 bits, so no place is negative: 99 leads to 1,873,839,200, and a part of
  // 10,000 characters would be cut at 9,200.
  let seed = 99;
  const random = (below: number): number => {
    seed = (Math.imul(seed, 1103515245) + 12345) & 0x7fffffff;
    return seed % below;
  };
  for (const file of files) {
    const book = openWorkbook(file.read());
    assert.ok(book.ok);
    for (const name of book.pkg.names().filter(entry => entry.endsWith('.xml'))) {
      const text = textOf(book.pkg.read(name));
      if (text.length > 10_000) continue;
      const at = random(text.length);
      readAsAnything(text.slice(0, at));
      // One character gives way to one that means something in markup, and what follows keeps its
      // place.
      readAsAnything(text.slice(0, at) + '<>"\'&/'.charAt(random(6)) + text.slice(at + 1));
    }
  }
});
