/**
 * The Paper window on a sheet whose file names no page, and the commands beside it: the page, a margin, a footer and cell
 * lines set at once, the chosen cells printed alone, page breaks put in by hand; each as it stands in the saved file.
 */
import { inchesOf, pageOf, readPaper } from '../../../xlsx/tools/paper.ts';
import { corpusPath, openCopy, savedPart } from '../corpus.ts';
import { handsOn } from '../hands.ts';
import { type PaperReading, READ_PAPER } from '../probes/paper.ts';
import type { FamilyKit } from '../types.ts';

const SHEET = 'xl/worksheets/sheet1.xml';
/**
 * A break's id is the number of rows or columns before it: with C11 chosen, 10 rows lie above and
 * 2 columns to the left. The max values are the last column and row of a sheet counted from 0.
 * Both elements are one text, so the column breaks must follow the row breaks directly.
 */
const BREAKS =
  '<rowBreaks count="1" manualBreakCount="1"><brk id="10" max="16383" man="1"/></rowBreaks><colBreaks count="1" manualBreakCount="1"><brk id="2" max="1048575" man="1"/></colBreaks>';

/**
 * Steps 2 to 12 work on one workbook and add to its changes, so each later count and saved part
 * rests on the steps before. Step 13 opens another workbook.
 */
export async function paperLive(kit: FamilyKit): Promise<void> {
  const { ctx, say, shot, step } = kit;
  const { seen, menu, key, press, insert, choose, fillBox } = handsOn(kit);
  const reads = seen<PaperReading>(READ_PAPER);
  // A box is found by its name in the reading, and a closed window answers false before the
  // lookup, which would throw on null.
  const shows = (box: string) => (now: PaperReading) => now.window !== null && box in now.window.boxes;
  // The second name is a box that belongs to the tab: seeing it proves that the tab has come up,
  // and the reading with it is handed back.
  const tab = async (name: string, box: string): Promise<PaperReading> => {
    await press(`#paper-tabs [data-tab="${name}"]`);
    return reads(shows(box));
  };
  // Waiting for the unsaved mark to go is what makes it right to read the file's parts straight
  // after.
  const saved = async (): Promise<void> => {
    await menu('save');
    await reads(({ dirty }) => dirty === false);
  };

  // Asked once for each workbook, when its paper is first needed.
  ctx.setPrinter({ paperSize: 1, orientation: 'portrait' });
  const copy = await openCopy(kit, corpusPath('paper-before.xlsx', 'paper'), 'paper.xlsx');
  let now: PaperReading;

  await step(2, async () => {
    await menu('paper-open');
    now = await reads(shows('size'));
    // A window that did not open gives the defaults, no tabs and a least of 0, so the check fails
    // with a message and not with an error.
    const { tabs = [], inside, least = 0, boxes } = now.window ?? {};
    say(
      tabs.join() === 'Page,Margins,Header and footer,Printing' && inside === true && least >= 20,
      '⭐ the Paper window has its four tabs, and all of it can be reached',
      { tabs, inside, least },
    );
    // These are the values handed to setPrinter above, paper size 1 and portrait; box values are
    // texts, hence '1'.
    say(
      boxes?.['size'] === '1' && boxes['orientation'] === 'portrait',
      "the file names no page, so the window shows the printer's: Letter, upright",
      boxes,
    );
  });
  await step(3, async () => {
    // Nothing is applied until step 6. What is filled in on one tab has to last while the others
    // are visited.
    await fillBox('paper-orientation', 'landscape');
    now = await tab('margins', 'margin-left');
    const label = now.window?.labels['margin-left'];
    // The unit matters for the next line: the 2 typed there must mean centimetres, as step 7
    // compares it with inchesOf(2, 'cm').
    say(label?.endsWith('(cm)') === true, 'margins are in the units of this computer', label);
    await fillBox('paper-margin-left', '2');
  });
  await step(4, async () => {
    await tab('headers', 'oddFooter-centre');
    // The press puts the caret in the box. Typed text and code buttons then take turns, each going
    // in at the caret, so the footer comes out right only if a button leaves the caret behind what
    // it put in.
    await press('#paper-oddFooter-centre');
    await insert('Page ');
    await press('#paper-codes [data-code="[page]"]');
    await insert(' of ');
    await press('#paper-codes [data-code="[pages]"]');
    now = await reads(() => true);
    const footer = now.window?.boxes['oddFooter-centre'];
    say(footer === 'Page [page] of [pages]', 'a button puts in what it says, where the caret is', footer);
    await shot('paper-footer');
  });
  await step(5, async () => {
    await tab('printing', 'gridlines');
    await press('#paper-gridlines');
    await shot('paper-window');
  });
  await step(6, async () => {
    await press('#paper-apply');
    // Four parts were touched: the page's orientation, the left margin, the footer and the cell
    // lines. One press of the button makes four changes of them.
    now = await reads(({ changes }) => changes.length === 4);
    say(now.changes.length === 4 && now.window === null, '⭐ each part is a change of its own', now.changes);
  });
  await step(7, async () => {
    await saved();
    const { setup, fitToPage, margins, headerFooter, options } = readPaper(savedPart(copy, SHEET));
    const { orientation } = pageOf(setup, fitToPage);
    // The file holds margins in inches, so 2 cm is about 0.7874. The comparison is exact, and a
    // margin rounded on its way to the file would fail. In the footer &C means the centre, &P the
    // page and &N the number of pages.
    say(
      orientation === 'landscape' &&
        margins.left === inchesOf(2, 'cm') &&
        headerFooter.oddFooter === '&CPage &P of &N' &&
        options.gridLines,
      '⭐⭐ the saved sheet says the page, the margin to its last digit, the footer and the lines',
      { orientation, left: margins.left, footer: headerFooter.oddFooter, lines: options.gridLines },
    );
  });
  await step(8, async () => {
    await choose('A1', 'C5');
    await menu('print-area-set');
    now = await reads(({ changes }) => changes.includes('Prints only A1:C5'));
    say(now.changes.includes('Prints only A1:C5'), 'the chosen cells are all that prints', now.changes);
    await saved();
    // The s flag lets the dot run over line breaks. localSheetId counts sheets from 0, so the
    // print area belongs to the first one.
    const names = /<definedNames>.*<\/definedNames>/s.exec(savedPart(copy, 'xl/workbook.xml'))?.[0] ?? '';
    say(
      names.includes('<definedName name="_xlnm.Print_Area" localSheetId="0">Sales!$A$1:$C$5</definedName>'),
      'the workbook names them as Excel does',
      names,
    );
  });
  await step(9, async () => {
    // C11 has both rows above and columns to its left, so a single command puts in two breaks, one
    // of each kind.
    await choose('C11');
    await menu('break-put');
    await reads(({ changes }) => changes.includes('Page breaks: 2 by hand'));
    // The same command on the same cell must be refused; the counts of 1 in the saved file then
    // prove that nothing was put in twice.
    await menu('break-put');
    now = await reads(({ note }) => note.includes('already'));
    say(
      now.note.includes('There is a page break before C11 already'),
      '⛔ a break there already is not put in',
      now.note,
    );
    await saved();
    say(savedPart(copy, SHEET).includes(BREAKS), '⭐ the breaks stand in the file as Excel writes them');
  });
  await step(10, async () => {
    await menu('break-clear');
    // The list of changes is told against the workbook as opened, and the unsaved mark against the
    // last save. Step 9 saved the breaks, so taking them away empties their entry and still leaves
    // something to save.
    now = await reads(({ changes }) => !changes.some(what => what.includes('Page breaks')));
    say(
      !now.changes.some(what => what.includes('Page breaks')) && now.dirty === true,
      'every break taken away, the sheet has those it was opened with, and that is to be saved',
      { changes: now.changes, dirty: now.dirty },
    );
  });
  await step(11, async () => {
    // Row 8 lies below the printed block, which ends at row 5, so the block must keep its address.
    await choose('A8');
    await menu('lines-rows-insert');
    now = await reads(({ changes }) => changes.some(what => what.includes('row')));
    say(now.changes.includes('Prints only A1:C5'), 'a row put in below what prints leaves it', now.changes);
  });
  await step(12, async () => {
    await menu('paper-open');
    // Two readings are needed, as the orientation and the print area stand on different tabs.
    const orientation = (await reads(shows('size'))).window?.boxes['orientation'];
    const area = (await tab('printing', 'area')).window?.boxes['area'];
    say(orientation === 'landscape' && area === 'A1:C5', 'the window shows what was set', { orientation, area });
    await key('Escape');
    now = await reads(({ window }) => window === null);
    say(now.window === null, 'Escape closes it');
  });
  await step(13, async () => {
    await openCopy(kit, corpusPath('fancy-header.xlsx', 'paper'), 'fancy header.xlsx');
    await menu('paper-open');
    await reads(shows('size'));
    now = await tab('headers', 'oddHeader-left');
    // off holds, for each box that cannot be changed, the words that say why. The right part must
    // be missing from it, which the in operator tests.
    const { off = {}, boxes = {} } = now.window ?? {};
    say(
      off['oddHeader-left'] === 'Kept as it is' && !('oddHeader-right' in off) && boxes['oddHeader-right'] === 'Plain',
      '⛔ a part with a typeface of its own is kept, and the plain one beside it can be changed',
      { off, right: boxes['oddHeader-right'] },
    );
    await shot('paper-headers');
    await press('#paper-cancel');
  });
  // The printer set at the start is given up again, so later walks do not get its Letter page.
  ctx.setPrinter(null);
}
