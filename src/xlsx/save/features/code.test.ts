/** Macro code read back: what a change writes passes, and another project in its place does not. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MADE_MODULES, madeProject } from '../../../../test/macroproject.ts';
import { bookBytes } from '../../../../test/package.ts';
import { withModule } from '../../macro/projectwriter.ts';
import { openRail } from '../../rail/index.ts';
import { bytesPart } from '../../read/parts.ts';
import { openWorkbook } from '../../read/workbook.ts';
import { buildFile } from '../build.ts';
import { verify } from '../verify.ts';

const PART = 'xl/vbaProject.bin';

test('code put in is saved as it was put in, and nothing else in its place', () => {
  const project = madeProject();
  const original = bookBytes({
    sheets: { One: '<worksheet><sheetData/></worksheet>' },
    parts: { [PART]: project },
    relates: [['vbaProject', 'vbaProject.bin']],
  });
  const book = openWorkbook(original);
  assert.ok(book.ok);
  const rail = openRail(book);
  const module = { name: 'Module3', code: 'Sub New1()\r\nx = 1\r\nEnd Sub' };
  assert.ok(rail.changeCode(module, 'Recorded').ok);

  const problemsOf = (bytes: Uint8Array | null): readonly string[] => {
    const parts = new Map(rail.parts());
    if (bytes !== null) parts.set(PART, bytesPart(bytes));
    return verify(original, buildFile(original, parts, book.pkg), rail, parts).problems;
  };
  assert.deepEqual(problemsOf(null), []);
  const other = withModule(project, { ...module, code: 'Sub New1()\r\nx = 2\r\nEnd Sub' });
  assert.ok(other.ok);
  assert.match(problemsOf(other.bytes).join(), /not the macro project the changes of its code make/);
  assert.match(problemsOf(madeProject({ modules: MADE_MODULES.slice(1) })).join(), /not the macro project/);
});
