/**
 * Whether to ask to be the program that opens spreadsheets. Windows lets no program make itself that: the person chooses, on
 * Windows' own page, where only a copy that an installer put there stands. So this reads the registry and never writes it, and
 * what it reads decides only whether to ask.
 */

import { registryText } from '../desktop/registry.ts';
import type { BaseStore } from '../hearthkit/store.ts';
import type { Installation } from './installation.ts';
import { keptValue, putSetting } from './store.ts';

/** What the installer registers: the program's name, the key that tells what it opens, and the stem of its file kinds. */
const NAME = 'Quorvel Calvora';
const CAPABILITIES = 'Software\\Quorvel\\Calvora\\Capabilities';
const PROGID = 'Quorvel.Calvora';

const REGISTERED = 'Software\\RegisteredApplications';
const CHOICE = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\FileExts\\.xlsx\\UserChoice';

/** How long "Not now" holds, and "Choose": whether the person then chose is known to the registry alone. */
const AGAIN_AFTER = 14 * 24 * 60 * 60 * 1000;

const SETTING = 'default-app-ask';

const HOW = { choose: 'chose', later: 'later', never: 'never' } as const;

type Answered = {
  readonly how: (typeof HOW)[keyof typeof HOW] /** Milliseconds since 1970. */;
  readonly at: number;
};

type ShouldAsk = { readonly ask: boolean /** For the log and the self-check. */; readonly why: string };

/** Windows' page of default apps, at this program where Windows can. */
const SETTINGS_PAGE = `ms-settings:defaultapps?registeredAppMachine=${encodeURIComponent(NAME)}`;

/** What the self-check answers in the system's place. */
type Instead = { ask: (() => ShouldAsk) | null; open: ((page: string) => unknown) | null };

export type Defaults = ReturnType<typeof createDefaults>;

export function createDefaults(
  store: BaseStore,
  {
    installed,
    system,
    askRegistry,
    openOutside,
  }: Pick<Installation, 'installed' | 'system' | 'askRegistry' | 'openOutside'>,
) {
  const instead: Instead = { ask: null, open: null };

  const read = async (key: string, value: string): Promise<string | null> =>
    registryText(await askRegistry(key, value, system), value);

  /** Windows lists this copy among its default apps: for everybody on the computer, or for this person. */
  async function isListed(): Promise<boolean> {
    if (!installed || system !== 'win32') return false;
    for (const root of ['HKLM', 'HKCU']) {
      if ((await read(`${root}\\${REGISTERED}`, NAME)) === CAPABILITIES) return true;
    }
    return false;
  }

  function answered(): Answered | null {
    try {
      const { how, at } = JSON.parse(keptValue(store, SETTING) ?? 'null');
      return typeof how === 'string' ? { how: how as Answered['how'], at: Number.isFinite(at) ? at : 0 } : null;
    } catch {
      return null;
    }
  }

  async function shouldAsk(now: number): Promise<ShouldAsk> {
    const no = (why: string): ShouldAsk => ({ ask: false, why });
    if (system !== 'win32') return no('not Windows');
    if (!installed) return no('not installed: run from source, nothing registered it');
    const last = answered();
    if (last?.how === 'never') return no('asked not to ask again');
    if (last !== null && now - last.at < AGAIN_AFTER) return no(`answered ${last.how} lately`);
    if (!(await isListed())) return no('not on Default apps: no installer registered it');
    const chosen = await read(CHOICE, 'ProgId');
    if (chosen?.startsWith(`${PROGID}.`)) return no('already chosen for .xlsx');
    return { ask: true, why: chosen === null ? '.xlsx has no chosen app' : `.xlsx opens with ${chosen}` };
  }

  async function openPage(): Promise<void> {
    if (instead.open !== null) instead.open(SETTINGS_PAGE);
    else if (!(await openOutside(SETTINGS_PAGE))) throw new Error('it did not say why');
  }

  return {
    instead,
    isListed,
    answered,
    shouldAsk: async (now = Date.now()): Promise<ShouldAsk> => instead.ask?.() ?? shouldAsk(now),

    /** Keeps what the person answered; "choose" then opens Windows' page. */
    async answer(how: string, now = Date.now()): Promise<{ ok: boolean; opened?: boolean; why?: string }> {
      if (!Object.hasOwn(HOW, how)) return { ok: false, why: 'not an answer' };
      const kept: Answered = { how: HOW[how as keyof typeof HOW], at: now };
      putSetting(store, SETTING, JSON.stringify(kept));
      if (how !== 'choose') return { ok: true };
      try {
        await openPage();
        return { ok: true, opened: true };
      } catch (error) {
        const why = `Windows did not open its Default apps page (${(error as Error).message}). It is in Settings ▸ Apps ▸ Default apps.`;
        return { ok: true, opened: false, why };
      }
    },
  };
}
