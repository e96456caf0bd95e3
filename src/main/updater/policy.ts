/**
 * When a new version is asked for, and what becomes of the answer. A failed check is never put in front of anybody: networks
 * drop, and a program that says so each time is not listened to when it matters. What is found is held as the client verified
 * it, and nothing else is ever downloaded from.
 */
import { lstatSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { UpdateCheck, UpdateState } from '../../bridge/types.ts';
import type * as updates from '../../hearthkit/updates.ts';
import type { Release } from '../../hearthkit/updates.ts';
import { UPDATE_HOST, UPDATE_PUBLIC_KEY } from '../buildsettings.ts';

/** The program's name on the update server. It never changes. */
export const APP_SLUG = 'calvora';

const UPDATE_INTERVAL_MS = 21_600_000;
/** From the start to the first check, which so never competes with drawing the window. */
const UPDATE_FIRST_CHECK_DELAY_MS = 30_000;

const DOWNLOAD_PREFIX = 'qor-calvora-update-';
const INSTALLER_NAME = 'Quorvel-Calvora-setup.exe';

/** The systems that there are builds for, as the run time names them. */
const PLATFORMS: readonly string[] = ['win32', 'linux'];

export const manifestPath = (platform: string): string => `/updates/${APP_SLUG}/${platform}.json`;

export type UpdateClient = Pick<typeof updates, 'checkForUpdate' | 'downloadUpdate' | 'verifyPayload'>;

export type FetchedInstaller = {
  readonly version: string;
  readonly sha256: string;
  readonly file: string;
  /** A folder of its own, which goes with it. */
  readonly dir: string;
};

type UpdaterOptions = {
  readonly currentVersion: string;
  readonly client: UpdateClient;
  readonly log?: (line: string) => void;
  readonly publicKey?: string;
  readonly host?: string;
  readonly system?: string;
  /** Called with a version the first time it is found. */
  readonly onFound?: (version: string) => void;
  /** Called after every check. */
  readonly onChecked?: (check: UpdateCheck) => void;
  readonly tempDir?: string;
};

const failure = (code: string, message: string): Error => Object.assign(new Error(message), { code });

const quietly = (act: () => void): void => {
  try {
    act();
  } catch {}
};

/** What cannot be removed now (an installer still running) goes with the next sweep. */
const removeFolder = (dir: string): void => quietly(() => rmSync(dir, { recursive: true }));

export class Updater {
  /** Decides whether to check at all, and verifies what comes: one field, so that the two can never disagree. */
  readonly publicKey: string;
  readonly platform: string | null;
  readonly #options: Required<UpdaterOptions>;

  last: UpdateCheck = { at: null, state: 'never-checked', detail: null };
  found: Release | null = null;
  /** The installer of a release found, written and checked again on the disk. */
  ready: FetchedInstaller | null = null;
  fetching: { readonly manifest: Release | null; readonly installer: Promise<FetchedInstaller> } | null = null;
  /** The version that the person was last told of. */
  #told: string | null = null;
  #first: NodeJS.Timeout | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(options: UpdaterOptions) {
    this.#options = {
      log: () => {},
      publicKey: UPDATE_PUBLIC_KEY,
      host: UPDATE_HOST,
      system: process.platform,
      onFound: () => {},
      onChecked: () => {},
      tempDir: tmpdir(),
      ...options,
    };
    this.publicKey = this.#options.publicKey;
    this.platform = PLATFORMS.find(platform => platform === this.#options.system) ?? null;
  }

  get enabled(): boolean {
    return this.#isPinned && this.platform !== null;
  }

  get #isPinned(): boolean {
    return this.publicKey !== '' && this.#options.host !== '';
  }

  /** Begins the schedule, if this build has one. */
  start(): void {
    if (!this.enabled) {
      const detail = this.#isPinned ? `no builds for ${this.#options.system}` : 'no release key pinned in this build';
      this.#note('disabled', detail);
      this.#options.log(`updates disabled: ${detail}`);
      return;
    }
    if (this.#timer !== undefined) return;
    this.#first = setTimeout(() => void this.check(), UPDATE_FIRST_CHECK_DELAY_MS).unref();
    this.#timer = setInterval(() => void this.check(), UPDATE_INTERVAL_MS).unref();
  }

  stop(): void {
    clearTimeout(this.#first);
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  /** Never throws: whatever goes wrong is a state of the answer. */
  async check(): Promise<UpdateCheck> {
    const { platform } = this;
    if (!this.enabled || platform === null) return this.last;
    const { client, currentVersion, host, log, onFound, onChecked } = this.#options;
    try {
      const { available, manifest } = await client.checkForUpdate({
        manifestUrl: host + manifestPath(platform),
        publicKey: this.publicKey,
        program: APP_SLUG,
        platform,
        currentVersion,
      });
      if (available) {
        // The same release once more does not disturb its download.
        if (!isDeepStrictEqual(manifest, this.found)) this.found = manifest;
        const { version } = manifest;
        this.#note('update-available', version);
        if (this.#told !== version) {
          this.#told = version;
          quietly(() => onFound(version));
        }
      } else {
        // So a bad release is taken back: the one before it is offered again.
        this.withdraw();
        this.#note('up-to-date');
      }
    } catch (error) {
      const { name, code, message } = error as Error & { readonly code?: string };
      const detail = code ?? message;
      if (name === 'UpdateVerificationError') {
        this.#note('refused', detail);
        log(`UPDATE REFUSED: ${code} ${message}`);
      } else if (code === 'NO_RELEASE') {
        this.withdraw();
        this.#note('none-published', detail);
      } else this.#note('check-failed', detail);
    }
    quietly(() => onChecked(this.last));
    return this.last;
  }

  #note(state: string, detail: string | null = null): void {
    this.last = { at: Date.now(), state, detail };
  }

  /** Forgets the find, and the installer with its folder. A download on its way fails as it ends. */
  withdraw(): void {
    this.found = null;
    this.#told = null;
    if (this.ready !== null) removeFolder(this.ready.dir);
    this.ready = null;
  }

  /** The installer of the release found. Whoever asks while it comes waits for the same one. */
  download(): Promise<FetchedInstaller> {
    const { found } = this;
    if (this.fetching !== null && this.fetching.manifest === found) return this.fetching.installer;
    const installer = this.fetchFor(found);
    const fetching = { manifest: found, installer };
    this.fetching = fetching;
    const settled = () => {
      if (this.fetching === fetching) this.fetching = null;
    };
    installer.then(settled, settled);
    return installer;
  }

  async fetchFor(manifest: Release | null): Promise<FetchedInstaller> {
    if (manifest === null) throw failure('NOTHING_FOUND', 'nothing verified to install');
    const { version, sha256 } = manifest;
    const { ready } = this;
    if (ready?.version === version && (await this.stillGood(ready.file, manifest))) return ready;

    const { client, tempDir } = this.#options;
    const bytes = await client.downloadUpdate(manifest);
    this.#stillWanted(manifest);
    const dir = mkdtempSync(join(tempDir, DOWNLOAD_PREFIX));
    const file = join(dir, INSTALLER_NAME);
    try {
      await writeFile(file, bytes, { flag: 'wx' });
      // What lies on the disk is what will run, and a disk or a scanner can have changed it.
      await client.verifyPayload(await readFile(file), manifest);
      this.#stillWanted(manifest);
    } catch (error) {
      removeFolder(dir);
      throw error;
    }
    if (this.ready !== null) removeFolder(this.ready.dir);
    this.ready = { version, sha256, file, dir };
    return this.ready;
  }

  #stillWanted(manifest: Release): void {
    if (this.found !== manifest) throw failure('WITHDRAWN', 'the release was withdrawn while it downloaded');
  }

  /** Whether the file is byte for byte what the release describes. It is read whole: ask this last. */
  async stillGood(file: string, manifest: Release | null = this.found): Promise<boolean> {
    if (manifest === null) return false;
    try {
      await this.#options.client.verifyPayload(await readFile(file), manifest);
      return true;
    } catch {
      return false;
    }
  }

  /** Removes the folders of earlier installers, but not that of the one that is ready; answers how many. */
  sweep(): number {
    const { tempDir } = this.#options;
    let removed = 0;
    quietly(() => {
      for (const name of readdirSync(tempDir)) {
        const dir = join(tempDir, name);
        if (!name.startsWith(DOWNLOAD_PREFIX) || dir === this.ready?.dir) continue;
        quietly(() => {
          // Not followed: a link could lead anywhere.
          if (!lstatSync(dir).isDirectory()) return;
          rmSync(dir, { recursive: true });
          removed++;
        });
      }
    });
    return removed;
  }

  status(): Pick<UpdateState, 'currentVersion' | 'platform' | 'enabled' | 'found' | keyof UpdateCheck> {
    const { currentVersion } = this.#options;
    return {
      currentVersion,
      platform: this.platform,
      enabled: this.enabled,
      ...this.last,
      found: this.found?.version ?? null,
    };
  }
}
