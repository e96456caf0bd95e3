/** Locks on sheets and on the tabs as Excel writes them, hashed by ECMA-376's published rule in code of its own. */
import { createHash } from 'node:crypto';

export type Protection = {
  readonly password?: string;
  readonly rounds?: number;
  /** The four figures by which old workbooks know a password. */
  readonly older?: string;
};

function known({ password, rounds = 100_000, older }: Protection): readonly (readonly [string, string])[] {
  if (older !== undefined) return [['password', older]];
  if (password === undefined) return [];
  // From the password itself, so that the same workbook always gives the same bytes.
  const salt = createHash('md5').update(`salt ${password}`).digest();
  let sum = createHash('sha512').update(salt).update(password, 'utf16le').digest();
  for (let turn = 0; turn < rounds; turn++) {
    const number = Buffer.from([turn, turn >> 8, turn >> 16, turn >> 24].map(byte => byte & 255));
    sum = createHash('sha512').update(sum).update(number).digest();
  }
  return [
    ['algorithmName', 'SHA-512'],
    ['hashValue', sum.toString('base64')],
    ['saltValue', salt.toString('base64')],
    ['spinCount', String(rounds)],
  ];
}

export const sheetProtection = (lock: Protection): string =>
  `<sheetProtection${known(lock)
    .map(([name, value]) => ` ${name}="${value}"`)
    .join('')} sheet="1" objects="1" scenarios="1"/>`;

export const workbookProtection = (lock: Protection): string =>
  `<workbookProtection${known(lock)
    .map(([name, value]) => ` workbook${name[0]!.toUpperCase()}${name.slice(1)}="${value}"`)
    .join('')} lockStructure="1"/>`;

/** The markup of a part with its own elements under a prefix, as some programs write them. */
export const prefixed = (markup: string): string =>
  markup.replace(/<(\/?)(?=\w+[\s/>])/g, '<$1x:').replace(' xmlns="', ' xmlns:x="');
