/** What the window says of new versions: one found in the background, the switch to install it on close, Install it. */
import { handsOn } from '../hands.ts';
import { probe } from '../probes/index.ts';
import type { FamilyKit } from '../types.ts';

type UpdateReading = {
  readonly shown: boolean;
  readonly line: string;
  readonly buttons: readonly string[];
  readonly row: boolean;
  readonly ticked: boolean;
  readonly label: string;
  readonly note: string;
  /** Of the words about the person's files. */
  readonly breaks: string;
  readonly typeface: string;
  /** From the line to the switch, and the switch's height, in pixels. */
  readonly gap: number;
  readonly height: number;
};

const READ_UPDATE = probe(`
  const row = $('update-on-close-row');
  const files = all('#about-rows dt').find(term => term.textContent === 'Your files')?.nextElementSibling;
  const [line, box] = [$('update-line'), row].map(element => element.getBoundingClientRect());
  return {
    shown: shown('about'),
    line: text('update-line'),
    buttons: all('#update-actions button').map(button => button.textContent),
    row: box.height > 0,
    ticked: $('update-on-close').checked,
    label: row.textContent.trim(),
    note: note(),
    breaks: files ? style(files).wordBreak : '',
    typeface: files ? style(files).fontFamily : '',
    gap: Math.round(box.top - line.bottom),
    height: Math.round(box.height),
  };
`);

const FOUND = '9.9.9';
const ON_ITS_WAY = `Version ${FOUND} is on its way. It installs when you close Calvora.`;
const READY = `Version ${FOUND} is ready. Installing it closes Calvora and opens it again.`;
const BEHIND = 'Updates are not installed while a check runs behind the screen.';

export async function updatesLive({ ctx, win, js, say, shot, step }: FamilyKit): Promise<void> {
  const { seen, press } = handsOn({ win, js });
  const reads = seen<UpdateReading>(READ_UPDATE);
  const updater = ctx.program.updater;
  const fetchesNothing = (): boolean => updater.ready === null && updater.fetching === null;
  const kept = (): Promise<boolean> => js('qor.about().then(({ updates }) => updates.onClose)');
  const open = async (): Promise<UpdateReading> => {
    await press('#open-about');
    return reads(({ shown, line }) => shown && line !== '');
  };
  const close = async (): Promise<void> => {
    await press('#close-about');
    await reads(({ shown }) => !shown);
  };

  await press('#note-close');
  let now = await open();
  await step(1, async () => {
    say(
      now.shown &&
        now.line === 'Updates are checked every few hours and installed when you close Calvora.' &&
        now.buttons.join() === 'Check now',
      '⭐ with nothing found, the line says when updates come',
      `${now.line} ${now.buttons}`,
    );
    say(
      now.row && now.ticked && now.label === 'Install new versions when Calvora closes',
      '⭐ the switch is there, and on',
      now.label,
    );
  });
  await step(2, async () => {
    say(
      now.breaks === 'normal' && !/mono|consolas/i.test(now.typeface),
      "the sentence about the person's files wraps between words, in the page's own type",
      `${now.breaks}; ${now.typeface}`,
    );
    say(
      now.gap >= 0 && now.gap <= 24 && now.height > 0 && now.height <= 32,
      'the switch sits close under the line',
      `${now.gap}; ${now.height}`,
    );
    await shot('updates-switch');
    await close();
  });
  await step(3, async () => {
    const [size, sha256, place] = [1, '0'.repeat(64), 'setup.exe'];
    updater.found = { program: 'calvora', platform: 'win32', version: FOUND, size, sha256, place };
    win.send('qor:update-ready', FOUND);
    const { note } = await reads(reading => reading.note !== '');
    say(
      note === `Version ${FOUND} is ready. It installs when you close Calvora.`,
      '⭐ a version found in the background is said once, in one line',
      note,
    );
    await shot('updates-note');
  });
  await step(4, async () => {
    now = await open();
    say(
      now.shown && now.line === ON_ITS_WAY && now.buttons.join() === 'Install it,Check now',
      '⭐ About says it first, with the button that installs it',
      `${now.line} ${now.buttons}`,
    );
    say(fetchesNothing(), '⛔ and nothing is fetched behind the screen');
  });
  await step(5, async () => {
    await press('#update-on-close');
    now = await reads(({ line }) => line === READY);
    const on = await kept();
    say(now.line === READY && !now.ticked && !on, '⭐ switched off, it waits for the person', `${now.line} ${on}`);
  });
  await step(6, async () => {
    await press('#update-on-close');
    now = await reads(({ line, ticked }) => ticked && line.includes('on its way'));
    const on = await kept();
    say(
      now.ticked && on && fetchesNothing(),
      'switched on again, ⛔ and still nothing is fetched',
      `${now.line} ${on}`,
    );
    await shot('updates-ready');
  });
  await step(7, async () => {
    const before = now.line;
    await press('#update-actions button');
    now = await reads(({ line }) => line !== before && line !== 'Getting the new version…');
    say(
      now.line === BEHIND && now.buttons.join() === 'Install it,Check now',
      '⛔ Install it installs nothing while a check runs',
      `${now.line} ${now.buttons}`,
    );
  });
  updater.found = null;
  await close();
}
