/** An everyday workbook for tests: new, written into as a person does, saved and opened again. */
import assert from 'node:assert/strict';
import { copyFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, type TestContext } from 'node:test';
import type { Session } from '../src/main/session/index.ts';
import { blankParts, newWorkbook, packed } from '../src/xlsx/files/blank.ts';
import { cellRef } from '../src/xlsx/read/view.ts';
import { TABLE_TYPE } from '../src/xlsx/write/shiftparts.ts';
import { sheetXml } from './book.ts';
import { relsXml } from './package.ts';
import { cellNamed } from './places.ts';
import { why } from './refusals.ts';
import { folderFor, sessionOver } from './session.ts';
import { packageChecker } from './shared.ts';

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const RELATED = 'http://schemas.openxmlformats.org/package/2006/relationships';

/** A new workbook with some cells typed into its first sheet. */
export function typedBook(test: TestContext, cells: Readonly<Record<string, string>> = {}): Session {
  const session = sessionOver(join(folderFor(test), 'Book.xlsx'), newWorkbook(), { userName: 'Ada' });
  for (const [ref, text] of Object.entries(cells)) assert.equal(why(session.type(0, cellNamed(ref), text)), null, ref);
  return session;
}

/** A new workbook whose first sheet has a table in A1, made of its name, its headings and its records. */
export function tabledBook(test: TestContext, name: string, rows: readonly (readonly (string | number)[])[]): Session {
  const columns = rows[0]!;
  const ref = `A1:${cellRef(rows.length, columns.length)}`;
  const cells = Object.fromEntries(
    rows.flatMap((row, down) => row.map((value, across) => [cellRef(down + 1, across + 1), value] as const)),
  );
  const listed = columns.map((column, at) => `<tableColumn id="${at + 1}" name="${column}"/>`).join('');
  const table = `<table xmlns="${MAIN}" id="1" name="${name}" displayName="${name}" ref="${ref}" totalsRowShown="0"><autoFilter ref="${ref}"/><tableColumns count="${columns.length}">${listed}</tableColumns></table>`;
  const rels = relsXml([['rId1', 'table', '../tables/table1.xml']]).replace('>', ` xmlns="${RELATED}">`);
  const parts = blankParts().map(part => ({
    ...part,
    text: part.text
      .replace('</Types>', `<Override PartName="/xl/tables/table1.xml" ContentType="${TABLE_TYPE}"/></Types>`)
      .replace('<sheetData/>', /<sheetData>.*<\/sheetData>/s.exec(sheetXml(cells))![0])
      .replace('</worksheet>', '<tableParts count="1"><tablePart r:id="rId1"/></tableParts></worksheet>'),
  }));
  const made = [
    { name: 'xl/worksheets/_rels/sheet1.xml.rels', text: rels },
    { name: 'xl/tables/table1.xml', text: table },
  ];
  return sessionOver(join(folderFor(test), 'Book.xlsx'), packed([...parts, ...made]), { userName: 'Ada' });
}

/** What a file of tests saved. The programs that look at it take their time to start, so they are asked once. */
const saved = { folder: mkdtempSync(join(tmpdir(), 'calvora-saved-')), paths: [] as string[] };

after(() => {
  try {
    packageChecker()?.(saved.paths);
  } finally {
    rmSync(saved.folder, { recursive: true, force: true });
  }
});

/**
 * The file that a workbook is saved as, opened afresh. Once all tests are through, it is held to the published schemas and to
 * what Excel asks beyond.
 */
export function savedAgain(test: TestContext, session: Session): Session {
  const answer = session.save();
  assert.ok(answer.saved, answer.says ?? '');
  const path = join(saved.folder, `${saved.paths.length} ${test.name.replaceAll(/\W+/g, ' ')}.xlsx`);
  copyFileSync(session.path, path);
  saved.paths.push(path);
  return sessionOver(join(folderFor(test), 'Again.xlsx'), readFileSync(path), { userName: 'Ada' });
}
