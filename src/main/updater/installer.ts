/**
 * Whether a fetched installer may run now, and how it is started. It replaces the program for everybody on the computer, so
 * Windows asks for permission first, and the program has to be closed before it can finish.
 */
import { type OutsideProcess, powershell, runOutside } from '../../desktop/outside.ts';
import type { FetchedInstaller } from './policy.ts';

/** What Install it answers when it does not. */
export const WORDS = {
  notWindows: 'On this system a new version is installed from the website, not from here.',
  nothing: 'There is no new version to install yet.',
  behind: 'Updates are not installed while a check runs behind the screen.',
  unsaved: 'Save your work first, then press Install it again.',
  busy: 'The update is already on its way.',
  download: 'The new version did not finish downloading. Nothing was installed — try again later.',
  mismatch: 'The download did not match the signed release, so it was thrown away. Nothing was installed.',
  declined: 'Windows was not given permission, so nothing was installed.',
  failed: 'Windows would not start the installer. Nothing was installed.',
} as const;

type Situation = {
  readonly system: string;
  /** The version that can be installed. */
  readonly found: string | null;
  /** The program is checking itself. */
  readonly behind: boolean;
  /** An update is being fetched or started. */
  readonly busy: boolean;
};

/** Why Install it does nothing now, in the order in which a person can do something about it; or null. */
export function whyNot({
  system,
  found,
  behind,
  busy,
  unsaved,
}: Situation & { /** How many workbooks. */ readonly unsaved: number }): string | null {
  if (system !== 'win32') return WORDS.notWindows;
  if (found === null) return WORDS.nothing;
  if (behind) return WORDS.behind;
  if (busy) return WORDS.busy;
  return unsaved > 0 ? WORDS.unsaved : null;
}

/** Why nothing is installed as the program closes, as the log has it; or null. Whether the file is still good comes after. */
export function onCloseWhyNot({
  system,
  found,
  behind,
  busy,
  on,
  endingSession,
  ready,
  declined,
}: Situation & {
  /** Installing on close is switched on. */
  readonly on: boolean;
  /** Windows is shutting down: its question would hold that up. */
  readonly endingSession: boolean;
  /** The version that was fetched. */
  readonly ready: string | null;
  /** The version for which Windows was not given permission the last time. */
  readonly declined: string | null;
}): string | null {
  if (system !== 'win32') return 'not-windows';
  if (!on) return 'switched-off';
  if (behind) return 'behind';
  if (endingSession) return 'windows-is-closing';
  if (busy) return 'busy';
  if (found === null) return 'nothing-found';
  if (ready !== found) return 'not-fetched';
  return declined === found ? 'declined-before' : null;
}

/** Installing on close is on unless the person turned it off. */
export const installsOnClose = (kept: string | null): boolean => kept !== 'off';

/**
 * What the installer has to understand: run as an update (let the program close by itself, ask nothing), and, unless the
 * person has just closed the program, open it again when done.
 */
const SWITCHES = "'--updated', '/S', '--force-run'";
const SWITCHES_ON_CLOSE = "'--updated', '/S'";

/**
 * Windows may wait for its answer for minutes, while any program of the person's could exchange the file. So it is opened in
 * a way that lets nobody write to it, compared once more, and held until the installer runs. Only the "RunAs" verb brings up
 * Windows' question. Where it fails, the exit code is Windows' own.
 */
const scriptWith = (switches: string): string =>
  [
    "$ErrorActionPreference = 'Stop'",
    `$switches = ${switches}`,
    'try {',
    "  $held = [IO.File]::Open($env:QOR_UPDATE_INSTALLER, 'Open', 'Read', 'Read')",
    '  $digest = [Security.Cryptography.SHA256CryptoServiceProvider]::new().ComputeHash($held)',
    "  if ([BitConverter]::ToString($digest).Replace('-', '') -ne $env:QOR_UPDATE_SHA256) { exit 1 }",
    "  $start = [Diagnostics.ProcessStartInfo]::new($env:QOR_UPDATE_INSTALLER, $switches -join ' ')",
    "  $start.Verb = 'RunAs'",
    '  $start.UseShellExecute = $true',
    '  [void][Diagnostics.Process]::Start($start)',
    '  exit 0',
    '} catch {',
    '  for ($failure = $_.Exception; $failure; $failure = $failure.InnerException) {',
    '    if ($failure -is [ComponentModel.Win32Exception]) { exit $failure.NativeErrorCode }',
    '  }',
    '  exit 1',
    '}',
  ].join('\n');

/**
 * The script is the same for every update. The path reaches it through the environment: a command line can be read by every
 * process, and a folder with a quote in its name would become a second command.
 */
export const installerProcess = (
  { file, sha256 }: Pick<FetchedInstaller, 'file' | 'sha256'>,
  reopen: boolean,
): OutsideProcess => ({
  program: powershell(),
  args: [
    '-NoProfile',
    '-NonInteractive',
    '-ExecutionPolicy',
    'Restricted',
    '-Command',
    scriptWith(reopen ? SWITCHES : SWITCHES_ON_CLOSE),
  ],
  environment: { QOR_UPDATE_INSTALLER: file, QOR_UPDATE_SHA256: sha256 },
});

/** Windows' exit code for its permission question answered No. */
const DECLINED = 1223;

type Outcome = 'started' | 'declined' | 'failed';

/** Settles once the installer runs, which then waits for the program to close, or when nothing has changed. Never throws. */
export async function startInstaller(
  installer: Pick<FetchedInstaller, 'file' | 'sha256'>,
  { reopen }: { readonly reopen: boolean },
  run: (process: OutsideProcess) => Promise<number | null> = runOutside,
): Promise<Outcome> {
  const code = await run(installerProcess(installer, reopen)).catch(() => null);
  return code === 0 ? 'started' : code === DECLINED ? 'declined' : 'failed';
}
