/*
 * Types into a cell that a form control on another sheet is linked to, saves, and looks for the
 * new state in both places that hold it: the control's own part and the older drawing. The book is
 * built from strings, one for each row of a table, and goes through a session that saves to a real
 * file. After that everything is undone and saved again, and the file must be the opened one byte
 * for byte.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { sheetXml } from '../../../../test/book.ts';
import { relsXml } from '../../../../test/package.ts';
import { cellNamed } from '../../../../test/places.ts';
import { bytesOf, folderFor, sessionOver } from '../../../../test/session.ts';
import { partText } from '../../read/parts.ts';
import { openWorkbook } from '../../read/workbook.ts';

const RELS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const [OWN, OLDER] = ['xl/ctrlProps/ctrlProp1.xml', 'xl/drawings/vmlDrawing1.vml'];

/**
 * The second sheet has an apostrophe in its name, so the link writes it doubled, 'Ann''s'!$B$2,
 * and is followed only if that is read as one. The control sits on the first sheet, so its state
 * has to follow a cell of another sheet.
 */
const bookWith = (form: string, state: string, older: string): Uint8Array =>
  bytesOf(
    {
      Board: sheetXml(
        { A1: 1 },
        `<legacyDrawing xmlns:r="${RELS}" r:id="v"/><controls xmlns:r="${RELS}"><control shapeId="2" r:id="k"/></controls>`,
      ),
      "Ann's": { B2: 1 },
    },
    {
      parts: {
        'xl/worksheets/_rels/sheet1.xml.rels': relsXml([
          ['v', 'vmlDrawing', '../drawings/vmlDrawing1.vml'],
          ['k', 'ctrlProp', '../ctrlProps/ctrlProp1.xml'],
        ]),
        [OWN]: `<formControlPr objectType="${form}"${state} fmlaLink="'Ann''s'!$B$2"/>`,
        [OLDER]: `<xml xmlns:v="v" xmlns:x="x"><v:shape id="_x0000_s2"><x:ClientData>${older}<x:FmlaLink>'Ann''s'!$B$2</x:FmlaLink></x:ClientData></v:shape></xml>`,
      },
    },
  );

test('what a control shows is saved as its cell has it, and comes back with that', t => {
  // Each row has the form, its state in both parts as opened, what is typed, and both states as
  // saved. A box that is off has no mark at all: typing FALSE takes checked="Checked" and its
  // element away. The Spin row opens with a value in the older part alone, and typing 7 must put 7
  // in both.
  for (const [form, state, older, typed, own, olderNow] of [
    ['CheckBox', ' checked="Checked"', '<x:Checked>1</x:Checked>', 'FALSE', '', ''],
    ['CheckBox', '', '', 'TRUE', ' checked="Checked"', '<x:Checked>1</x:Checked>'],
    ['List', ' sel="1"', '<x:Sel>1</x:Sel>', '3', ' sel="3"', '<x:Sel>3</x:Sel>'],
    ['Spin', '', '<x:Val>1</x:Val>', '7', ' val="7"', '<x:Val>7</x:Val>'],
    // Nothing that it could show.
    ['List', ' sel="1"', '<x:Sel>1</x:Sel>', 'none', ' sel="1"', '<x:Sel>1</x:Sel>'],
  ] as const) {
    const bytes = bookWith(form, state, older);
    const path = join(folderFor(t), 'Board.xlsx');
    const session = sessionOver(path, bytes);
    // Sheets count from 0 here, so 1 is the sheet that the control is linked to, not the one it
    // stands on.
    assert.ok(session.type(1, cellNamed('B2'), typed).ok);
    assert.equal(session.save().saved, true);
    const book = openWorkbook(new Uint8Array(readFileSync(path)));
    assert.ok(book.ok);
    // The form, its state and the link are matched as one unbroken run, so an old state left
    // beside the new one fails too.
    assert.ok(partText(book.pkg, OWN).includes(`"${form}"${own} fmlaLink`), partText(book.pkg, OWN));
    assert.ok(partText(book.pkg, OLDER).includes(`<x:ClientData>${olderNow}<x:FmlaLink>`), partText(book.pkg, OLDER));
    session.undoAll();
    session.save();
    assert.deepEqual(new Uint8Array(readFileSync(path)), bytes);
  }
});
