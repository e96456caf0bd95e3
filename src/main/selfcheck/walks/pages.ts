/**
 * A sheet's pages as Excel lays them out: drawn over the sheet, saved with it, and seen one at a time, with what repeats on
 * each of them; as a PDF and on their way to the printer; and the sheets whose pages Excel may end elsewhere.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { corpusPath, openCopy, savedPart, showSheet } from '../corpus.ts';
import { handsOn } from '../hands.ts';
import { type PagesReading, READ_PAGES } from '../probes/paper.ts';
import type { FamilyKit } from '../types.ts';

/**
 * Both spellings a browser gives for the colour pass, with or without an alpha: rgb(120, 120, 120)
 * and rgba(120, 120, 120, 0.5). A different grey, or more text round it, fails.
 */
const GREY = /^rgba?\(120, 120, 120(?:, [\d.]+)?\)$/;
/** A Letter page standing upright, 612 by 792 points. */
const LETTER = 0.773;
/** How long the pages may take to be drawn, in milliseconds: a busy machine is slow to start a second engine. */
const PRINTING = 60_000;

/**
 * The steps lean on one another, so their order matters: step 3 writes the file that step 6 opens
 * again, and the PDF target set in step 8 is taken away at the end of step 9. The variable now
 * carries the last reading from a wait to the checks after it.
 */
export async function pagesLive(kit: FamilyKit): Promise<void> {
  const { ctx, js, say, scratch, smoke, shot, step } = kit;
  const { seen, menu, key, press } = handsOn(kit);
  const reads = seen<PagesReading>(READ_PAGES);

  // The page map counts as drawn once it has a label; step 1 asks for the reverse.
  const mapped = ({ map }: PagesReading): boolean => map.labels.length > 0;
  // The null test has to come first, as the in operator throws on null. The texts are looked up by
  // key; their values are used in step 7 to tell which stands lower.
  const previewed = (text: string) => (now: PagesReading) => now.preview !== null && text in now.preview.texts;
  // Pages that are closed give an empty object, so the answer is false and no error.
  const has = ({ preview }: PagesReading, text: string): boolean => text in (preview?.texts ?? {});

  const copy = await openCopy(kit, corpusPath('pages.xlsx', 'pages'), 'pages.xlsx');
  let now: PagesReading;

  await step(1, async () => {
    await showSheet(kit, 'manual');
    // An absence cannot be waited for, so the first reading is taken as it comes.
    now = await reads(() => true);
    say(!mapped(now), 'no page is drawn over a sheet in the normal view', now.map);
  });
  await step(2, async () => {
    await menu('page-map');
    now = await reads(mapped);
    const { map } = now;
    // Without a colour outside the pages the pattern is tried on an empty text, and the check
    // fails instead of throwing.
    say(
      map.labels[0] === 'Page 1' && GREY.test(map.outside ?? ''),
      '⭐ the page map draws the pages over the sheet, and all else in grey',
      map,
    );
    say(map.zoom === 60 && map.mode === 'pageBreakPreview', "it is shown at Excel's own 60% the first time", map);
    say(map.hand > 0 && map.auto > 0, "breaks put in by hand are told from Excel's own", map);
    // No cell was edited in this step, so the unsaved mark must come from the view; step 3 then
    // saves it.
    say(now.dirty === true, 'the view changed is a change to save', now.dirty);
    await shot('pages-map');
  });
  await step(3, async () => {
    await menu('save');
    // The file is read only after the unsaved mark is gone, or the part could still be the old
    // one.
    await reads(({ dirty }) => dirty === false);
    // This takes the opening tag of the first sheet view; with none, the text is empty and the
    // check fails. The three attributes are looked for one by one, so their order does not matter,
    // and zoomScale="60" cannot be met by zoomScaleNormal.
    const [view = ''] = /<sheetView [^>]*>/.exec(savedPart(copy, 'xl/worksheets/sheet1.xml')) ?? [];
    say(
      ['view="pageBreakPreview"', 'zoomScale="60"', 'zoomScaleNormal="100"'].every(part => view.includes(part)),
      '⭐ the saved sheet opens in Excel in its page break view, with the zooms of both views',
      view,
    );
  });
  await step(4, async () => {
    await js('__calvora.grid.setZoom(80)');
    await menu('zoom-in');
    // Step 3 left the workbook saved, so the unsaved mark here comes from the zoom. Any zoom but
    // 60 will do: the exact figure is not asked for.
    now = await reads(({ map, dirty }) => map.zoom !== 60 && dirty === true);
    say(now.map.zoom !== 60, 'the page map has a zoom of its own', now.map);
    await menu('zoom-100');
    await reads(({ map }) => map.zoom === 100);
    // The command that opened the page map in step 2 closes it here, which shows as no labels and
    // the normal mode.
    await menu('page-map');
    now = await reads(({ map }) => map.labels.length === 0 && map.mode === 'normal');
    say(now.map.mode === 'normal' && now.map.zoom === 100, 'the normal view keeps its own zoom', now.map);
  });
  await step(5, async () => {
    await openCopy(kit, corpusPath('pageview.xlsx', 'pages'), 'pageview.xlsx');
    await showSheet(kit, 'breaks-80');
    // No command is given here: the map has to come from the view saved in the sheet alone.
    now = await reads(mapped);
    say(
      now.map.labels.includes('Page 1') && now.map.zoom === 80,
      "⭐ a sheet saved in Excel's page break view opens in the page map, at its zoom",
      now.map,
    );
    await showSheet(kit, 'layout');
    await menu('page-map');
    // The wait looks for a few words of the note and the check for the longer sentence, so a note
    // worded otherwise still reaches the check.
    now = await reads(({ note }) => note.includes('page layout view'));
    say(
      now.note.includes('page layout view, which this app does not show yet'),
      "⛔ a sheet saved in Excel's page layout view keeps it",
      now.note,
    );
  });
  await step(6, async () => {
    // The path is that of the file step 3 saved, so the pages are counted in a workbook this app
    // has written.
    await openCopy(kit, copy, 'pages again.xlsx');
    await showSheet(kit, 'manual');
    await menu('preview-open');
    // The cell texts tell their row: 19001 stands in row 19 and 20001 in row 20. Waiting for the
    // last row of page 1 means the foot of the page is drawn before the checks look for what must
    // be missing.
    now = await reads(previewed('19001'));
    say(now.preview?.count === 'Page 1 of 24', '⭐ the sheet makes as many pages as in Excel', now.preview?.count);
    say(
      has(now, '1001') && has(now, '19001') && !has(now, '20001'),
      'page 1 ends at the break put in by hand before row 20',
      Object.keys(now.preview?.texts ?? {}).length,
    );
    // 612 / 792 is 0.7727…, and the comparison is exact, so the reading's shape has to come
    // rounded to three places, 0.773.
    say(now.preview?.inside === true && now.preview.shape === LETTER, 'a whole Letter page is seen, upright', {
      inside: now.preview?.inside,
      shape: now.preview?.shape,
    });
    await shot('pages-preview');
    await press('#preview-next');
    // Both the count and the text of the page's last row are waited for, since a new count alone
    // does not show that the new page's cells are there.
    now = await reads(next => next.preview?.count === 'Page 2 of 24' && has(next, '64001'));
    say(
      has(now, '20001') &&
        has(now, '64001') &&
        !has(now, '65001') &&
        !has(now, '19001') &&
        now.preview?.before === true,
      'page 2 holds rows 20 to 64, and there is a page before it',
      { count: now.preview?.count, before: now.preview?.before },
    );
    await key('Escape');
    now = await reads(({ preview }) => preview === null);
    say(now.preview === null && now.staged === 0, 'Escape closes the pages and leaves nothing of them', now.staged);
  });
  await step(7, async () => {
    await showSheet(kit, 'titles-rows');
    await menu('preview-open');
    // Page 1 must be up before the arrow key is pressed, or there is nothing yet to turn.
    await reads(previewed('1001'));
    await key('ArrowRight');
    now = await reads(previewed('46001'));
    const texts = now.preview?.texts ?? {};
    // The numbers compared are places down the page: row 46 must lie lower than the repeated row
    // 3. A missing text counts as 0, so two missing ones give 0 > 0 and fail. 45001 must be
    // absent, since row 45 belongs to the page before.
    say(
      has(now, '1001') && has(now, '3001') && (texts['46001'] ?? 0) > (texts['3001'] ?? 0) && !has(now, '45001'),
      '⭐ rows 1 to 3 stand on page 2 as well, above row 46',
      { '3001': texts['3001'], '46001': texts['46001'] },
    );
    await press('#preview-close');
    await reads(({ preview }) => preview === null);
  });
  await step(8, async () => {
    await showSheet(kit, 'manual');
    // The PDF goes where the smoke run has a place for it, and otherwise into the scratch folder.
    const target = smoke.placeFor('manual.pdf') ?? join(scratch, 'manual.pdf');
    ctx.program.shell.outlets.pdfTarget = () => target;
    await menu('save-pdf');
    // Drawing all the pages takes far longer than a change on the screen, hence a wait of its own
    // length.
    now = await reads(({ note }) => note.includes('pages are in manual.pdf'), PRINTING);
    say(now.note.includes('The 24 pages are in manual.pdf'), '⭐ a PDF copy says how many pages it has', now.note);
    // Read as latin1, each byte becomes one character, so the patterns below can run over binary
    // data. A file that was not written gives an empty text, and the checks fail without throwing.
    const pdf = existsSync(target) ? readFileSync(target, 'latin1') : '';
    // The character after Page must not be an s, which keeps the /Type /Pages nodes of the page
    // tree out of the count of pages.
    const pages = pdf.match(/\/Type\s*\/Page[^s]/g)?.length ?? 0;
    say(pdf.startsWith('%PDF-') && pages === 24, "the file has as many pages as Excel's", pages);
    // The first page box is taken and its two sizes rounded, so 611.9 by 792.02 would still read
    // 612,792. Without a match box stays undefined.
    const box = /\/MediaBox\s*\[\s*0\s+0\s+([\d.]+)\s+([\d.]+)/.exec(pdf)?.slice(1).map(Number).map(Math.round);
    say(box?.join() === '612,792', 'its pages are Letter pages', box);
    say(now.dirty === false, 'the workbook is not changed by it', now.dirty);
  });
  await step(9, async () => {
    let handed = 0;
    // The function put here notes the number of pages it is given and answers that all went well.
    // If printing stops before this point, handed stays 0 and the check fails.
    ctx.program.shell.outlets.printStop = pages => {
      handed = pages;
      return { ok: true, pages };
    };
    await menu('print');
    now = await reads(({ note }) => note.includes('went to the printer'), PRINTING);
    say(handed === 24 && now.note.includes('24 pages went to the printer'), '⭐ the printer is handed every page', {
      handed,
      note: now.note,
    });
    // Both outlets are cleared here, the PDF one from step 8 as well, so that later printing and
    // saving do not meet this walk's functions.
    ctx.program.shell.outlets.printStop = null;
    ctx.program.shell.outlets.pdfTarget = null;
  });
  await step(10, async () => {
    const elsewhere = 'Excel may end these pages elsewhere.';
    await showSheet(kit, 'headings');
    await menu('preview-open');
    now = await reads(({ preview }) => preview?.headings.includes('A') === true);
    say(
      now.preview?.headings.includes('1') === true,
      'row numbers and column letters are printed',
      now.preview?.headings,
    );
    await press('#preview-close');
    await reads(({ preview }) => preview === null);
    await showSheet(kit, 'fit-2x3');
    await menu('preview-open');
    // The wait asks for one word and the check for the whole sentence. Two pages by three make the
    // 6 in the count.
    now = await reads(({ preview }) => preview?.said.includes('elsewhere') === true);
    say(
      now.preview?.count === 'Page 1 of 6' && now.preview.said === elsewhere,
      '⭐ a sheet fitted to several pages is laid out, with a word that Excel may do it otherwise',
      { count: now.preview?.count, said: now.preview?.said },
    );
    await press('#preview-close');
  });
}
