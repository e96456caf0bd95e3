/** The picture for the program's download page: a template with a few figures put in, and the list of its changes. */
import { join } from 'node:path';
import { FOLDER } from '../../templates.ts';
import { openCopy } from '../corpus.ts';
import { handsOn, resize, until } from '../hands.ts';
import type { FamilyKit } from '../types.ts';

const TEMPLATE = join(FOLDER, 'monthly-budget--harbour.xlsx');

/** At the run's scale, which makes a pixel of the page one and a half of the picture's. */
const PICTURE = { x: 0, y: 0, width: 2160 / 1.5, height: 1300 / 1.5 };

const FIGURES = [
  ['D21', '480'],
  ['D24', '185'],
  ['D12', '135'],
] as const;

export async function siteLive(kit: FamilyKit): Promise<void> {
  const { win, js, say, shot, step } = kit;
  const { choose, write, showChanges } = handsOn(kit);
  const { width, height } = win.geometry();
  const changes = (count: number): Promise<number> =>
    until(
      () => js<number>(`document.querySelectorAll('#changes-list li').length`),
      now => now === count,
    );

  await resize(kit, PICTURE.width, Math.ceil(PICTURE.height));
  await openCopy(kit, TEMPLATE, 'Monthly budget.xlsx');
  for (const [ref, figure] of FIGURES) {
    await write(ref, figure);
  }
  await showChanges();
  await choose('D25');
  const listed = await changes(FIGURES.length);
  await shot('site-workbook', PICTURE);
  await step(7, async () => say(listed === FIGURES.length, 'the list holds the three figures that were typed', listed));
  await resize(kit, width, height);
}
