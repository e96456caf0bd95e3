/** The paper of real workbooks: every part of it set, saved, opened again as it was set, and taken back to the opened bytes. */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after } from 'node:test';
import type { Session } from '../src/main/session/index.ts';
import { railOf } from '../src/main/session/steps.ts';
import type { PaperNow } from '../src/xlsx/rail/features/paper.ts';
import type { PaperValues } from '../src/xlsx/rail/types/entries.ts';
import { randomFrom } from './mixes.ts';
import { PAPER_CHANGES } from './paper.ts';
import { sessionOver } from './session.ts';
import { corpusTest, packageChecker } from './shared.ts';

/**
 * Takes a sample of sheets from real workbooks, changes each part of their paper through the rail
 * and saves. The saved bytes are opened in a second session, whose paper must equal what the rail
 * held before saving. Undoing everything and saving once more must then give back the opened bytes
 * exactly. The tally of kinds runs across all files, so which sheets are taken depends on the
 * files before them.
 */
const PRINTER = { printer: { paperSize: 9, orientation: 'portrait' } } as const;

/**
 * Breaks are compared in ascending order, because a change may append a row break after higher
 * ones; sorting copies leaves the rail's own arrays alone.
 */
const valuesOf = ({ margins, options, page, headers, area, titles, breaks }: PaperNow): PaperValues => ({
  margins,
  options,
  page,
  headers,
  area,
  titles,
  breaks: { rows: breaks.rows.toSorted((a, b) => a - b), cols: breaks.cols.toSorted((a, b) => a - b) },
});

const papersOf = (session: Session): readonly (readonly [sheet: number, paper: PaperNow])[] =>
  session.prep.book.sheets.flatMap(({ index, type, part }) =>
    type === 'worksheet' && part !== null ? [[index, railOf(session).paperNow(part)] as const] : [],
  );

/** What a sheet's file says of its paper besides margins. */
function kindsOf({ paper, file }: PaperNow): readonly string[] {
  // A missing kind leaves false, null or undefined here, which the filter below drops.
  const kinds = [
    paper.setup && 'page',
    paper.setup && [...paper.setup.keys()].some(name => name.endsWith(':id')) && 'printer',
    paper.elements.has('headerFooter') && 'header',
    file.area && 'area',
    file.titles && 'titles',
    file.breaks.rows.length + file.breaks.cols.length > 0 && 'breaks',
  ];
  return kinds.filter(kind => typeof kind === 'string');
}

/** So many sheets of each kind are changed, and as many that say nothing; every one with CALVORA_EVERY set. */
const EACH = process.env['CALVORA_EVERY'] ? Number.POSITIVE_INFINITY : 3;
const BARE = process.env['CALVORA_EVERY'] ? 20 : 2;

corpusTest('the paper of real workbooks is set, saved, read back and undone', files => {
  const checker = packageChecker();
  const folder = mkdtempSync(join(tmpdir(), 'calvora-paper-'));
  after(() => rmSync(folder, { recursive: true, force: true }));
  const random = randomFrom(35);
  const seen = new Map<string, number>();
  const count = (kind: string): number => seen.get(kind) ?? 0;
  for (const { name, read } of files) {
    const opened = read();
    const session = sessionOver(join(folder, name), opened, PRINTER);
    // The filter also counts. A sheet is taken if one of its kinds is still short, and then all
    // its kinds go up: with page at 3 and area at 1, a sheet with both is taken and page becomes
    // 4.
    const chosen = papersOf(session).filter(([, paper]) => {
      const kinds = kindsOf(paper);
      const wanted = kinds.length === 0 ? count('none') < BARE : kinds.some(kind => count(kind) < EACH);
      if (wanted) for (const kind of kinds.length === 0 ? ['none'] : kinds) seen.set(kind, count(kind) + 1);
      return wanted;
    });
    if (chosen.length === 0 || session.readOnly) continue;
    const rail = railOf(session);
    const meant = new Map<number, PaperValues>();
    for (const [index, paper] of chosen) {
      const { key, part } = session.prep.book.sheets[index]!;
      for (const [aspect, change] of Object.entries(PAPER_CHANGES)) {
        if (!paper.readable && (aspect === 'area' || aspect === 'titles')) continue;
        // The paper is read anew for each part, so a change builds on those made just before it.
        const value = change(rail.paperNow(part!), { top: 3, left: 2, bottom: 9, right: 4 }, random);
        const answer = rail.paperChange(key!, aspect, value);
        assert.ok(answer.ok, `${name} ${index} ${aspect}: ${answer.ok ? '' : answer.why}`);
      }
      // Read after the last change, so parts skipped above are compared too, with the values they
      // already had.
      meant.set(index, valuesOf(rail.paperNow(part!)));
    }
    // The rail was changed past the session, which follows with the next change of its own.
    assert.ok(session.view(0, { tab: { rgb: '70AD47' } }).ok, name);
    const saved = session.save();
    assert.ok(saved.saved, `${name}: ${saved.says}`);
    checker?.([session.path]);
    // A session over the written bytes, under another name, so the comparison rests on what the
    // file says and not on the first session's state.
    const again = papersOf(sessionOver(join(folder, `Again ${name}`), readFileSync(session.path), PRINTER));
    for (const [index, paper] of again) {
      const wanted = meant.get(index);
      if (wanted === undefined) continue;
      assert.deepEqual(valuesOf(paper), wanted, `${name} ${index}`);
      const own = chosen.find(([at]) => at === index)![1];
      // The paper in `chosen` was read before the changes: a setup that had an attribute ending in
      // ":id" must still have one, and one without must not gain it.
      assert.deepEqual(kindsOf(paper).includes('printer'), kindsOf(own).includes('printer'), `${name} ${index}`);
    }
    session.undoAll();
    assert.ok(session.save().saved, name);
    assert.ok(readFileSync(session.path).equals(opened), `${name} is as it was opened`);
  }
  console.log([...seen].map(([kind, times]) => `${times} with ${kind}`).join(', '));
});
