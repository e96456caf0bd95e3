/**
 * New versions, for the running program: found and fetched while somebody works, and installed when the person says so or
 * has closed the program. Only Windows installs from here.
 */

import type { UpdateAnswer, UpdateState } from '../../bridge/types.ts';
import type { BaseStore } from '../../hearthkit/store.ts';
import { refused } from '../../xlsx/numbers/refusal.ts';
import type { Installation } from '../installation.ts';
import { keepValue, keptValue } from '../store.ts';
import { installsOnClose, onCloseWhyNot, startInstaller, WORDS, whyNot } from './installer.ts';
import { Updater } from './policy.ts';

/** From the installer's start to the program's end: the page says what is happening. */
const FAREWELL = 400;

export type UpdatesOptions = {
  readonly version: string;
  readonly installation: Installation;
  /** Installers are fetched into it. */
  readonly temporary: string;
  readonly store: BaseStore;
  /** The installer opened this run. */
  readonly reopened: boolean;
  /** How many open workbooks have changes that are not saved. */
  readonly unsaved: () => number;
  readonly tell: (channel: string, payload: unknown) => void;
  /** Closes the program as the person would. */
  readonly leave: () => void;
  readonly log?: (line: string) => void;
};

export type Updates = ReturnType<typeof createUpdates>;

export function createUpdates({
  version,
  installation: { system, behind, publicKey, host, client, runOutside },
  temporary,
  store,
  reopened,
  unsaved,
  tell,
  leave,
  log = line => console.error(`[update] ${line}`),
}: UpdatesOptions) {
  /** An update is being fetched or started: one at a time. */
  let busy = false;
  /** An installer runs, and waits for the program to close. */
  let installing = false;

  // An install on close that finished is said once, at the next start.
  const installed = keptValue(store, 'update-installing');
  if (installed !== null) keepValue(store, 'update-installing', '');
  const justUpdated = reopened || installed === version;

  const onClose = (): boolean => installsOnClose(keptValue(store, 'updates'));
  const declined = (): string | null => keptValue(store, 'update-declined');

  const updater = new Updater({
    currentVersion: version,
    client,
    log,
    publicKey,
    host,
    system,
    tempDir: temporary,
    onFound: found => tell('qor:update-ready', found),
    onChecked: () => void fetchQuietly(),
  });

  /** For the install on close. One that failed is tried again after the next check. */
  async function fetchQuietly(): Promise<void> {
    const { found, ready } = updater;
    if (behind || system !== 'win32' || !onClose() || found === null || ready?.sha256 === found.sha256) return;
    try {
      tell('qor:update-fetched', (await updater.download()).version);
    } catch {}
  }

  const situation = () => ({ system, behind, busy, found: updater.found?.version ?? null });

  /** One step of Install it, unless something stands in its way. */
  async function act(step: () => Promise<UpdateAnswer>): Promise<UpdateAnswer> {
    const why = whyNot({ ...situation(), unsaved: unsaved() });
    if (why !== null) return refused(why);
    busy = true;
    try {
      return await step();
    } finally {
      busy = installing;
    }
  }

  return {
    updater,

    /** Begins to look for new versions, and clears away what an earlier update left. */
    start(): void {
      updater.start();
      updater.sweep();
    },

    state: (): UpdateState => ({
      ...updater.status(),
      justUpdated,
      onClose: onClose(),
      fetched: updater.ready?.version ?? null,
      declined: declined(),
    }),

    check: () => updater.check(),

    setOnClose(on: boolean): boolean {
      keepValue(store, 'updates', on ? 'on' : 'off');
      if (on) void fetchQuietly();
      return onClose();
    },

    /** The first step of Install it. */
    get: () =>
      act(async () => {
        try {
          return { ok: true, version: (await updater.download()).version };
        } catch (error) {
          const isOther = (error as Error).name === 'UpdateVerificationError';
          return refused(isOther ? WORDS.mismatch : WORDS.download);
        }
      }),

    /** The second: the installer runs, and the program closes. */
    run: () =>
      act(async () => {
        const { found, ready } = updater;
        if (ready === null || ready.version !== found?.version || !(await updater.stillGood(ready.file))) {
          return refused(WORDS.download);
        }
        const outcome = await startInstaller(ready, { reopen: true }, runOutside);
        if (outcome !== 'started') return refused(WORDS[outcome]);
        installing = true;
        setTimeout(leave, FAREWELL);
        return { ok: true, version: ready.version };
      }),

    isInstalling: () => installing,

    /**
     * Once the window has gone. `endingSession`: nobody was asked before it went, as when the computer shuts down. Never
     * throws, and whatever comes of it, the program ends.
     */
    async installAsTheyLeave(endingSession: boolean): Promise<void> {
      if (!updater.enabled) return;
      const { ready } = updater;
      const facts = { on: onClose(), endingSession, ready: ready?.version ?? null, declined: declined() };
      let why = onCloseWhyNot({ ...situation(), ...facts });
      if (why === null && ready !== null) {
        if (await updater.stillGood(ready.file)) {
          const outcome = await startInstaller(ready, { reopen: false }, runOutside);
          installing = outcome === 'started';
          if (installing) keepValue(store, 'update-installing', ready.version);
          if (outcome === 'declined') keepValue(store, 'update-declined', ready.version);
          if (!installing) why = outcome;
        } else why = 'changed-on-disk';
      }
      if (why !== null) log(`not installed on close: ${why}`);
    },

    /** The end of the run. A running installer's folder goes at the next start. */
    end(): void {
      updater.stop();
      if (installing) return;
      updater.withdraw();
      updater.sweep();
    },
  };
}
