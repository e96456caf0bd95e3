import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatValue, makeLocale } from '../xlsx/numbers/numfmt.ts';
import { currencyCodes, interpret, typingLocale } from '../xlsx/numbers/typing.ts';
import {
  intentFromArgv,
  officeUserName,
  signingName,
  systemDateFormats,
  systemPaper,
  withLanguageDefaults,
} from './os.ts';

test('a launch asks for the file after --open, else for the last one, of a kind opened here if there is one', () => {
  for (const [args, wish] of [
    [['--open', 'a b.xlsx'], 'a b.xlsx'],
    [['--open', 'letter.docx'], 'letter.docx'],
    [['first.xlsx', '--open'], null],
    [['first.xlsx', '--open', '--updated'], null],
    [['first.xlsx', '--flag', 'SECOND.CSV', '-x.csv'], 'SECOND.CSV'],
    [['book.xlsx', 'old.xls'], 'book.xlsx'],
    [['--flag', 'old.xls'], 'old.xls'],
    [['folder'], null],
    [[], null],
  ] as const) {
    assert.equal(intentFromArgv(['runtime.xlsx', 'program.xlsx', ...args])?.open ?? null, wish, args.join(' '));
  }
});

const line = (name: string, kind: string, value: string): string => `    ${name}    ${kind}    ${value}\r\n`;

test('the regional settings are read as the person chose them', () => {
  const output = `\r\nHKEY_CURRENT_USER\\Control Panel\\International\r\n${[
    line('LocaleName', 'REG_SZ', 'en-GB'),
    line('sShortDate', 'REG_SZ', 'yyyy-MM-dd'),
    line('sCurrency', 'REG_SZ', '£'),
    line('iMeasure', 'REG_SZ', '0'),
  ].join('')}`;
  const { name, shortDate, currency, measure, longTime } = systemDateFormats({ localeName: 'de-DE' }, () => output);
  assert.deepEqual([name, shortDate, currency, measure, longTime], ['en-GB', 'yyyy-MM-dd', '£', '0', null]);
  assert.equal(systemDateFormats({ localeName: 'de-DE' }, () => null).name, 'de-DE');
  assert.equal(systemDateFormats({}, () => null).name, 'en-US');
  assert.equal(
    officeUserName(() => line('UserName', 'REG_SZ', 'Ann Lee ')),
    'Ann Lee',
  );
  assert.equal(
    officeUserName(() => null),
    null,
  );
});

test("the default printer's paper is read from its own settings, or falls back", () => {
  const settings = (set: number, orientation: number, paper: number, length = 120): string => {
    const record = Buffer.alloc(120);
    record.writeUInt32LE(set, 72);
    record.writeInt16LE(orientation, 76);
    record.writeInt16LE(paper, 78);
    return line('Default DevMode', 'REG_BINARY', record.subarray(0, length).toString('hex').toUpperCase());
  };
  const asked = (printer: string, own: string | null) => {
    const keys: string[] = [];
    const paper = systemPaper({ fallbackPaper: '9' }, key => {
      keys.push(key);
      if (key.endsWith('\\Windows')) return line('Device', 'REG_SZ', `${printer},winspool,Ne01:`);
      return key.endsWith(`\\${printer}`) ? own : null;
    });
    return { paper: [paper.printer, paper.paperSize, paper.orientation], keys: keys.length };
  };
  assert.deepEqual(asked('HP 1', settings(0x3, 2, 8)), { paper: ['HP 1', 8, 'landscape'], keys: 3 });
  assert.deepEqual(asked('HP 1', settings(0x2, 2, 1)).paper, ['HP 1', 1, 'portrait']);
  assert.deepEqual(asked('HP 1', settings(0x1, 2, 8)).paper, ['HP 1', 9, 'landscape']);
  assert.deepEqual(asked('HP 1', settings(0x3, 2, 8, 79)).paper, ['HP 1', 9, 'portrait']);
  assert.deepEqual(asked('HP & Sons', settings(0x3, 2, 8)), { paper: [null, 9, 'portrait'], keys: 1 });
  assert.deepEqual(
    systemPaper({}, () => null),
    { printer: null, paperSize: 1, orientation: 'portrait' },
  );
});

test('paper and measure are those of the region, where the computer does not say', () => {
  for (const [name, paper, measure] of [
    ['en-US', 1, '1'],
    ['en-CA', 1, '0'],
    ['en-GB', 9, '0'],
    ['de', 9, '0'],
    ['no such language', 1, '1'],
  ] as const) {
    const settings = withLanguageDefaults(systemDateFormats({ localeName: name }, () => null));
    assert.equal(systemPaper({ fallbackPaper: settings.paperSize }, () => null).paperSize, paper, name);
    assert.equal(settings.measure, measure, name);
  }
  const own = withLanguageDefaults({
    ...systemDateFormats({ localeName: 'en-US' }, () => null),
    measure: '0',
    paperSize: '9',
  });
  assert.deepEqual([own.measure, own.paperSize], ['0', '9']);
});

test('dates are typed in the order they are shown in, also where the computer says neither', () => {
  const cases: readonly (readonly [string, 'mdy' | 'dmy', string, string])[] = [
    ['en-US', 'mdy', 'm/d/yyyy', 'm/d/yyyy h:mm'],
    ['en-GB', 'dmy', 'dd/mm/yyyy', 'dd/mm/yyyy hh:mm'],
    ['de-DE', 'dmy', 'dd.mm.yyyy', 'dd.mm.yyyy hh:mm'],
    ['fr-FR', 'dmy', 'dd/mm/yyyy', 'dd/mm/yyyy hh:mm'],
    ['no such language', 'mdy', 'm/d/yyyy', 'm/d/yyyy h:mm'],
  ];
  for (const [name, order, shown, withTime] of cases) {
    const settings = withLanguageDefaults(systemDateFormats({ localeName: name }, () => null));
    assert.equal(typingLocale(settings).order, order, name);
    assert.equal(makeLocale(settings).builtins.get(14), shown, name);
    assert.equal(makeLocale(settings).builtins.get(22), withTime, name);
  }
  const american = withLanguageDefaults(systemDateFormats({}, () => null));
  assert.match(
    String(currencyCodes(american)(7)),
    /^"\$"#,##0\.00_\);/,
    'an amount typed with its sign can be written',
  );
  const own = { ...american, shortDate: 'yyyy-MM-dd', currency: 'kr', currencyPositive: '3', currencyNegative: '8' };
  assert.deepEqual(withLanguageDefaults(own), own);
});

test('a date with its time is read again as every region writes it', () => {
  const regions =
    'ar-EG bg-BG cs-CZ de-CH fa-IR fr-CA hr-HR hu-HU ja-JP ko-KR lt-LT nl-NL pl-PL sk-SK sv-SE tr-TR zh-TW';
  for (const name of regions.split(' ')) {
    const settings = withLanguageDefaults(systemDateFormats({ localeName: name }, () => null));
    const locale = makeLocale(settings);
    const { text } = formatValue(46_180.4375, locale.builtins.get(22), { locale });
    const options = { locale: typingLocale(settings), today: { y: 2026, m: 1, d: 1 }, csv: true };
    const read = interpret(text, { numFmtId: 0, code: 'General' }, options);
    assert.deepEqual([read.why, 'v' in read && read.v], [undefined, 46_180.4375], `${name}: ${text}`);
  }
});

test('notes are signed with the full name of the account where there is no Office', () => {
  const account = (record: string) => () => ({ login: 'ada', uid: 7, accounts: `root:x:0:0:root:/:/sh\n${record}\n` });
  const cases: [record: string, name: string][] = [
    ['ada:x:7:7:Ada Lovelace,Room 1,,:/home:/sh', 'Ada Lovelace'],
    ['ada:x:7:7::/home:/sh', 'ada'],
    ['bob:x:8:8:Bob:/home:/sh', 'ada'],
  ];
  for (const [record, name] of cases)
    assert.equal(
      signingName(() => null, 'linux', account(record)),
      name,
    );
  assert.equal(
    signingName(
      () => 'Office',
      'win32',
      () => {
        throw new Error('not asked');
      },
    ),
    'Office',
  );
  assert.equal(
    signingName(
      () => null,
      'win32',
      () => ({ login: 'ada', uid: -1, accounts: '' }),
    ),
    'ada',
  );
  const unknown = () => {
    throw new Error('no account');
  };
  assert.equal(
    signingName(() => null, 'darwin', unknown),
    null,
  );
});
