/**
 * What the program takes from the system around its window: what a launch asks to open, the person's regional settings,
 * the default printer's paper and the name Office knows the person by. Only reads, and never a reason to fail: whatever
 * cannot be learnt has a default.
 */
import { existsSync, readFileSync } from 'node:fs';
import { userInfo } from 'node:os';
import { extname } from 'node:path';
import { queryRegistry, registryBytes, registryText } from '../desktop/registry.ts';
import type { PrinterPaper, SystemSettings } from '../desktop/types.ts';
import { isOpenablePath } from './recents.ts';

/** Asks the registry: a key's values as text, or one value's. Null off Windows and when there is no such thing. */
type RegistryReader = (key: string, value: string | null) => string | null;

const INTERNATIONAL = 'HKCU\\Control Panel\\International';
const WINDOWS = 'HKCU\\Software\\Microsoft\\Windows NT\\CurrentVersion\\Windows';
const PERSONAL_PRINTERS = 'HKCU\\Printers\\DevModePerUser';
const PRINTERS = 'HKLM\\SYSTEM\\CurrentControlSet\\Control\\Print\\Printers';
const OFFICE_PERSON = 'HKCU\\Software\\Microsoft\\Office\\Common\\UserInfo';

const LETTER = 1;
const A4 = 9;

// ---- A launch -------------------------------------------------------------------------------------------------------------

type LaunchIntent = { /** As written on the command line. */ readonly open: string };

/**
 * What a launch asks to open, or null. `argv` begins with the runtime and the program's own file. It comes from anything on
 * the machine: a wish, checked like any other path by whoever opens it.
 */
export function intentFromArgv(argv: readonly string[]): LaunchIntent | null {
  const given = argv.slice(2);
  const asked = given.indexOf('--open');
  if (asked >= 0) {
    const path = given[asked + 1] ?? '';
    return path === '' || path.startsWith('--') ? null : { open: path };
  }
  const files = given.filter(argument => !argument.startsWith('-') && extname(argument) !== '');
  // One of a kind that is not opened here is asked for all the same: whoever opens it says why not.
  const path = files.findLast(isOpenablePath) ?? files.at(-1);
  return path === undefined ? null : { open: path };
}

// ---- The computer's settings ------------------------------------------------------------------------------------------------

/** Off Windows only the name is known. */
export function systemDateFormats(
  { localeName }: { readonly localeName?: string | null },
  ask: RegistryReader = queryRegistry,
): SystemSettings {
  const output = ask(INTERNATIONAL, null);
  const value = (name: string): string | null => registryText(output, name);
  return {
    name: value('LocaleName') ?? (localeName || 'en-US'),
    shortDate: value('sShortDate'),
    shortTime: value('sShortTime'),
    longTime: value('sTimeFormat'),
    currency: value('sCurrency'),
    currencyPositive: value('iCurrency'),
    currencyNegative: value('iNegCurr'),
    measure: value('iMeasure'),
    paperSize: value('iPaperSize'),
    decimal: value('sDecimal'),
    thousands: value('sThousand'),
    grouping: value('sGrouping'),
    list: value('sList'),
  };
}

/** The money of the languages that money is typed in without any setting, before the number, and how it is below zero. */
const MONEY: ReadonlyMap<string, Pick<SystemSettings, 'currency' | 'currencyNegative'>> = new Map([
  ['en-US', { currency: '$', currencyNegative: '0' }],
  ['en-GB', { currency: '£', currencyNegative: '1' }],
]);

/** Where printers hold Letter, and where people measure in inches. Everywhere else it is A4 and centimetres. */
const ON_LETTER: ReadonlySet<string> = new Set('BZ CA CL CO CR GT MX NI PA PH PR SV US VE'.split(' '));
const IN_INCHES: ReadonlySet<string> = new Set(['LR', 'PR', 'US']);

/**
 * The same settings with dates, times, money, paper and measure as the person's language and region have them, where the
 * computer does not say: a date typed is then read in the order in which dates are shown, with a time behind it too.
 */
export function withLanguageDefaults(settings: SystemSettings): SystemSettings {
  const known = MONEY.get(settings.name);
  const money = settings.currency || known === undefined ? {} : { ...known, currencyPositive: '0' };
  const { name, shortDate, shortTime, measure, paperSize } = settings;
  const region = regionOf(name);
  return {
    ...settings,
    shortDate: shortDate || datePicture(name),
    shortTime: shortTime || timePicture(name),
    ...money,
    measure: measure || (IN_INCHES.has(region) ? '1' : '0'),
    paperSize: paperSize || String(ON_LETTER.has(region) ? LETTER : A4),
  };
}

/** The region that a language's name says, or the one where most people speak it. */
function regionOf(language: string): string {
  try {
    return new Intl.Locale(language).maximize().region ?? 'US';
  } catch {
    return 'US';
  }
}

/** A language's short date in Windows' spelling, as "dd/MM/yyyy"; the American one where the language is not known. */
function datePicture(language: string): string {
  try {
    const format = new Intl.DateTimeFormat(`${language}-u-ca-gregory-nu-latn`, { timeZone: 'UTC', dateStyle: 'short' });
    const letters: { readonly [type: string]: string } = { day: 'd', month: 'M' };
    return format
      .formatToParts(Date.UTC(2006, 0, 2))
      .map(({ type, value }) => {
        if (type === 'year') return 'yyyy';
        const letter = letters[type];
        if (letter) return letter.repeat(value.length);
        // Marks that only say which way a text runs stand in no date that is typed.
        return /\p{L}/u.test(value) ? `'${value}'` : value.replace(/\p{Cf}/gu, '');
      })
      .join('');
  } catch {
    return 'M/d/yyyy';
  }
}

/** A language's short time in Windows' spelling, as "HH:mm" or "h:mm tt". */
function timePicture(language: string): string {
  try {
    const format = new Intl.DateTimeFormat(`${language}-u-nu-latn`, { timeZone: 'UTC', timeStyle: 'short' });
    // Seven in the morning tells whether an hour of one figure is written with two.
    const parts = format.formatToParts(Date.UTC(2006, 0, 2, 7, 5));
    const isHalved = parts.some(({ type }) => type === 'dayPeriod');
    const hour = (isHalved ? 'h' : 'H').repeat(parts.find(({ type }) => type === 'hour')?.value.length ?? 1);
    return isHalved ? `${hour}:mm tt` : `${hour}:mm`;
  } catch {
    return 'h:mm tt';
  }
}

/** The default printer's paper. Up to three questions to the registry: ask only when paper is needed. */
export function systemPaper(
  { fallbackPaper }: { readonly fallbackPaper?: string | number | null },
  ask: RegistryReader = queryRegistry,
): PrinterPaper {
  const regional = Math.trunc(Number(fallbackPaper));
  const fallback: PrinterPaper = {
    printer: null,
    paperSize: regional > 0 ? regional : LETTER,
    orientation: 'portrait',
  };
  const printer = registryText(ask(WINDOWS, 'Device'), 'Device')?.split(',')[0]?.trim();
  // A name with one of these could not be asked about whole.
  if (!printer || /["%^&|<>]/.test(printer)) return fallback;
  const settings =
    registryBytes(ask(PERSONAL_PRINTERS, printer)) ?? registryBytes(ask(`${PRINTERS}\\${printer}`, 'Default DevMode'));
  return { ...fallback, printer, ...paperIn(settings) };
}

/** The fields of a Windows DEVMODE record that are read, and where they lie. */
const FIELDS = { set: 72, orientation: 76, paperSize: 78, end: 80 };
const ORIENTATION_SET = 0x1;
const PAPER_SET = 0x2;
const LANDSCAPE = 2;

function paperIn(settings: Uint8Array | null): Partial<PrinterPaper> {
  if (settings === null || settings.length < FIELDS.end) return {};
  const record = new DataView(settings.buffer, settings.byteOffset, settings.byteLength);
  const set = record.getUint32(FIELDS.set, true);
  const paperSize = set & PAPER_SET ? record.getInt16(FIELDS.paperSize, true) : 0;
  const turned = Boolean(set & ORIENTATION_SET) && record.getInt16(FIELDS.orientation, true) === LANDSCAPE;
  return { ...(paperSize > 0 ? { paperSize } : {}), orientation: turned ? 'landscape' : 'portrait' };
}

/** The author that Office writes; null when it knows none. */
export const officeUserName = (ask: RegistryReader = queryRegistry): string | null =>
  registryText(ask(OFFICE_PERSON, 'UserName'), 'UserName');

type Account = {
  readonly login: string;
  readonly uid: number /** The system's list of accounts. */;
  readonly accounts: string;
};

const accountNow = (): Account => {
  const { username, uid } = userInfo();
  const list = '/etc/passwd';
  return { login: username, uid, accounts: existsSync(list) ? readFileSync(list, 'utf8') : '' };
};

/**
 * Who signs notes, comments and summary tables: the name that Office knows; where there is no Office, the full name of the
 * person's account, or its login where none is known.
 */
export function signingName(
  office: () => string | null = officeUserName,
  platform: NodeJS.Platform = process.platform,
  account: () => Account = accountNow,
): string | null {
  const known = platform === 'win32' ? office() : null;
  if (known) return known;
  try {
    const { login, uid, accounts } = account();
    const own = accounts.split('\n').find(line => line.split(':')[2] === String(uid));
    // The name comes first among what the record says of the person.
    return own?.split(':')[4]?.split(',')[0]?.trim() || login || null;
  } catch {
    return null;
  }
}
