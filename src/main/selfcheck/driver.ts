/**
 * The program driven in its own window: one walk, or all of them one after another, each read off the screen; pictures for
 * a person to look at; and the verdict as the exit code.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DesktopWindow, Rectangle } from '../../desktop/types.ts';
import { SmokeRun } from '../../hearthkit/smoke.ts';
import type { SmokeContext } from './context.ts';
import { APPLICATION, corpusPath, openAndDraw } from './corpus.ts';
import { resize } from './hands.ts';
import type { FamilyKit, Walk } from './types.ts';
import { WALKS } from './walks/index.ts';

const ONLY = '--only=';
/** How long the program may take to show its start screen. */
const LONGEST_START = 60_000;

/** The window's size, whatever the screen has: enough rows and columns for every walk. */
const [WIDTH, HEIGHT] = [1440, 900];

/** The walks a command line asks for: those of its first `--only=`, with commas between them, or all. */
export function askedFor(argv: readonly string[]): readonly string[] {
  const only = argv.find(argument => argument.startsWith(ONLY))?.slice(ONLY.length);
  return only ? only.split(',') : [...WALKS.keys()];
}

/** Numbered steps of one walk: an error says in which of them it was. */
export const stepsOf =
  (walk: string): FamilyKit['step'] =>
  async (number, act) => {
    try {
      await act();
    } catch (cause) {
      throw new Error(`${walk}, step ${number}`, { cause });
    }
  };

/**
 * A picture of the window. The first frame asked for runs before the change is painted and the second after it; a window
 * that draws no frames does not hold the run up.
 */
export async function shoot(window: DesktopWindow, part?: Rectangle): Promise<Uint8Array> {
  await window.driver.run(`new Promise(resolve => {
    requestAnimationFrame(() => requestAnimationFrame(resolve));
    setTimeout(resolve, 1500);
  }).then(() => null)`);
  return window.driver.capture(part);
}

/** Runs to the end and answers the exit code. Nothing of the run is left on the disk but its pictures. */
export async function run(ctx: SmokeContext, argv: readonly string[] = process.argv): Promise<number> {
  const smoke = new SmokeRun({ shots: process.env['QOR_SMOKE_SHOTS'] || join(APPLICATION, '.smoke-shots', 'ui') });
  const scratch = mkdtempSync(join(tmpdir(), 'qor-calvora-ui-'));
  try {
    const win = await started(ctx);
    await win.restore();
    const js = <Value>(script: string) => win.driver.run(script) as Promise<Value>;
    await resize({ win, js }, WIDTH, HEIGHT);
    const say: FamilyKit['say'] = (ok, label, detail) => smoke.say(ok, label, detail);
    const shot: FamilyKit['shot'] = (name, part) => smoke.shot(name, () => shoot(win, part));
    let walks = 0;
    /** In a folder of its own: what the program knows of a workbook by its place, it knows from this walk. */
    const walked = (key: string, walk: Walk): Promise<void> => {
      const kit = { ctx, win, js, say, smoke, shot, scratch: join(scratch, String(++walks)) };
      mkdirSync(kit.scratch);
      return walk({
        ...kit,
        step: stepsOf(key),
        openAndDraw: name => openAndDraw(kit, corpusPath(name)),
      });
    };

    const scale = await js<number>('devicePixelRatio');
    say(scale === 1.5, 'the window stands on the computer that the answers were given for', ctx.facts);

    for (const key of askedFor(argv)) {
      const walk = WALKS.get(key);
      if (walk === undefined) say(false, `there is no walk called “${key}”`, [...WALKS.keys()].join(', '));
      else await walked(key, walk);
    }
    say(ctx.faults.length === 0, 'the page logged no warnings or errors', ctx.faults.slice(0, 3).join(' | '));
  } catch (error) {
    smoke.threw(error);
  }
  await ctx.end();
  try {
    rmSync(scratch, { recursive: true, force: true, maxRetries: 5 });
  } catch (error) {
    console.error('The workbooks of this run could not be removed:', error);
  }
  return smoke.finish();
}

async function started(ctx: SmokeContext): Promise<DesktopWindow> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(new Error('selfcheck: the start screen never loaded')), LONGEST_START);
  try {
    return await Promise.race([ctx.boot(), late.promise]);
  } finally {
    clearTimeout(timer);
  }
}
