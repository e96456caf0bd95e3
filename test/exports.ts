/**
 * Statements and orders as banks and shops of several countries write them out, made from the same bookings: where their
 * amounts and days stand, and what these come to.
 */
type Booking = { readonly day: number; readonly cents: number; readonly pieces: number };

/** 400 bookings over the first months of a year, some of them above a thousand, a few above a hundred thousand. */
const BOOKINGS: readonly Booking[] = Array.from({ length: 400 }, (_, at) => ({
  day: at % 80,
  cents:
    (at % 3 === 0 ? -1 : 1) *
    (((at * 7919) % 90_000) + (at % 5 === 0 ? 150_000 : 0) + (at % 97 === 0 ? 12_345_600 : 0)),
  pieces: at % 4 === 0 ? 1500 : (at % 40) + 1,
}));

/** Days since 1900 as a sheet counts them: the first is 28 January 2026, so that days and months can be mistaken. */
const FIRST = 46_050;

export type Export = {
  readonly what: string;
  /** The language of the computers that it is made for. */
  readonly language: string;
  readonly ext: '.csv' | '.txt';
  readonly bytes: Uint8Array;
  /** The first line with a booking, from 1, and the columns of its day and its amount; `pieces` where it has them. */
  readonly first: number;
  readonly columns: { readonly day: string; readonly amount: string; readonly pieces?: string };
  /** A new amount as a person types it, and as the file writes it. */
  readonly typed: readonly [typed: string, written: string];
  /** An American computer reads its days in another order, and nothing in it says so. */
  readonly daysUnclear?: true;
};

export const CENTS: readonly number[] = BOOKINGS.map(({ cents }) => cents);
export const PIECES: readonly number[] = BOOKINGS.map(({ pieces }) => pieces);
export const DAYS: readonly number[] = BOOKINGS.map(({ day }) => FIRST + day);

// ---- How a country writes ---------------------------------------------------------------------------------------------------

const MONTHS = 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' ');

/** A day by a picture: "dd.MM.yyyy". */
function dayIn(picture: string, day: number): string {
  const [year, month, date] = new Date(Date.UTC(2026, 0, 28 + day)).toISOString().slice(0, 10).split('-') as [
    string,
    string,
    string,
  ];
  const pieces = { yyyy: year, MMM: MONTHS[Number(month) - 1]!, MM: month, dd: date };
  return picture.replace(/yyyy|MMM|MM|dd/g, piece => pieces[piece as keyof typeof pieces]);
}

const figure = (cents: number, decimal: string, thousands: string, groups = /\B(?=(?:\d{3})+$)/g): string => {
  const [whole = '', places] = (Math.abs(cents) / 100).toFixed(2).split('.');
  return `${cents < 0 ? '-' : ''}${whole.replace(groups, thousands)}${decimal}${places}`;
};
const german = (cents: number): string => figure(cents, ',', '.');
const french = (cents: number): string => figure(cents, ',', '\u00a0');
const swiss = (cents: number): string => figure(cents, '.', "'");
const swedish = (cents: number): string => figure(cents, ',', ' ');
const indian = (cents: number): string => figure(cents, '.', ',', /\B(?=(?:\d{2})*\d{3}$)/g);

const quoted = (...fields: readonly string[]): string => fields.map(field => `"${field}"`).join(';');
const latin = (lines: readonly string[], end = '\r\n'): Uint8Array => Buffer.from(lines.join(end) + end, 'latin1');
const utf8 = (lines: readonly string[], end = '\r\n'): Uint8Array => Buffer.from(`\uFEFF${lines.join(end)}${end}`);

// ---- The files --------------------------------------------------------------------------------------------------------------

export const EXPORTS: readonly Export[] = [
  {
    what: 'a German statement, its account and period above the headings',
    language: 'de-DE',
    ext: '.csv',
    bytes: latin([
      '"Konto:";"DE02 1203 0000 0000 2020 51 / Girokonto";',
      '"Zeitraum:";"28.01.2026 - 17.04.2026";',
      '"Kontostand vom 17.04.2026:";"4.321,10 EUR";',
      '',
      `${quoted('Buchungstag', 'Wertstellung', 'Buchungstext', 'Empfänger', 'Verwendungszweck', 'Betrag (EUR)')};`,
      ...BOOKINGS.map(({ day, cents }, at) => {
        const date = dayIn('dd.MM.yyyy', day);
        return `${quoted(date, date, 'Überweisung', `Müller, Söhne & Co ${at}`, `Rechnung ${at}; Danke, gern`, german(cents))};`;
      }),
    ]),
    first: 6,
    columns: { day: 'A', amount: 'F' },
    typed: ['-1234.5', '-1.234,50'],
  },
  {
    what: 'German orders',
    language: 'de-DE',
    ext: '.csv',
    bytes: utf8(
      [
        'Bestellung;Datum;Artikel;Menge;Preis;Gewicht',
        ...BOOKINGS.map(({ day, cents, pieces }, at) => {
          const count = pieces < 1000 ? String(pieces) : '1.500';
          return `R-${at};${dayIn('dd.MM.yyyy', day)};Schraube M${at % 9}, verzinkt;${count};${german(cents)};0,750`;
        }),
      ],
      '\n',
    ),
    first: 2,
    columns: { day: 'B', amount: 'E', pieces: 'D' },
    typed: ['2500', '2.500,00'],
  },
  {
    what: 'a French statement',
    language: 'fr-FR',
    ext: '.csv',
    bytes: latin([
      'Compte chèques n° 01234567890;;;',
      'Solde au 17/04/2026;4 321,10 €;;',
      '',
      'Date;Libellé;Référence;Montant',
      ...BOOKINGS.map(
        ({ day, cents }, at) => `${dayIn('dd/MM/yyyy', day)};"VIREMENT ${at}, LOYER";FR${at};${french(cents)}`,
      ),
    ]),
    first: 5,
    columns: { day: 'A', amount: 'D' },
    typed: ['1850', '1\u00a0850,00'],
  },
  {
    what: 'French orders, with tabs',
    language: 'fr-FR',
    ext: '.txt',
    bytes: utf8([
      'Commande\tDate\tQuantité\tMontant TTC',
      ...BOOKINGS.map(
        ({ day, cents, pieces }, at) => `C${at}\t${dayIn('dd/MM/yyyy', day)}\t${pieces}\t${figure(cents, ',', '')}`,
      ),
    ]),
    first: 2,
    columns: { day: 'B', amount: 'D', pieces: 'C' },
    typed: ['19.9', '19,9'],
  },
  {
    what: 'a Swiss statement',
    language: 'de-CH',
    ext: '.csv',
    bytes: utf8([
      'Konto:;CH93 0076 2011 6238 5295 7',
      'Währung:;CHF',
      '',
      'Buchungsdatum;Avisierungstext;Betrag;Valuta',
      ...BOOKINGS.map(({ day, cents }, at) => {
        const date = dayIn('dd.MM.yyyy', day);
        return `${date};"KAUF VOM ${date}, MIGROS ${at}";${swiss(cents)};${date}`;
      }),
    ]),
    first: 5,
    columns: { day: 'A', amount: 'C' },
    typed: ['5500', "5'500.00"],
  },
  {
    what: 'Swiss orders',
    language: 'de-CH',
    ext: '.csv',
    bytes: latin([
      'Auftrag;Datum;Stück;Total CHF',
      ...BOOKINGS.map(
        ({ day, cents, pieces }, at) => `${at};${dayIn('dd.MM.yyyy', day)};${pieces};${figure(cents, '.', '')}`,
      ),
    ]),
    first: 2,
    columns: { day: 'B', amount: 'D', pieces: 'C' },
    typed: ['15.65', '15.65'],
  },
  {
    what: 'a Swedish statement',
    language: 'sv-SE',
    ext: '.csv',
    bytes: latin([
      'Bokföringsdatum;Valutadatum;Verifikationsnummer;Text;Belopp;Saldo',
      ...BOOKINGS.map(({ day, cents }, at) => {
        const date = dayIn('yyyy-MM-dd', day);
        return `${date};${date};${5_000_000 + at};Överföring ${at};${swedish(cents)};${swedish(5_000_000 + cents)}`;
      }),
    ]),
    first: 2,
    columns: { day: 'A', amount: 'E' },
    typed: ['-2345.5', '-2 345,50'],
  },
  {
    what: 'Swedish orders',
    language: 'sv-SE',
    ext: '.csv',
    bytes: utf8([
      'Order;Datum;Antal;Pris',
      ...BOOKINGS.map(
        ({ day, cents, pieces }, at) => `${at};${dayIn('yyyy-MM-dd', day)};${pieces};${figure(cents, ',', '')}`,
      ),
    ]),
    first: 2,
    columns: { day: 'B', amount: 'D', pieces: 'C' },
    typed: ['0.125', '0,125'],
  },
  {
    what: 'an Indian statement',
    language: 'en-IN',
    ext: '.csv',
    bytes: latin([
      'Account,XXXX1234',
      '',
      'Date,Narration,Amount',
      ...BOOKINGS.map(({ day, cents }, at) => `${dayIn('dd/MM/yyyy', day)},UPI-RENT-${at},"${indian(cents)}"`),
    ]),
    first: 4,
    columns: { day: 'A', amount: 'C' },
    typed: ['160000', '"1,60,000.00"'],
    daysUnclear: true,
  },
  {
    what: 'Indian orders, their months in words',
    language: 'en-IN',
    ext: '.csv',
    bytes: latin([
      'Order,Date,Qty,Amount',
      ...BOOKINGS.map(
        ({ day, cents, pieces }, at) => `${at},${dayIn('dd-MMM-yyyy', day)},${pieces},"${indian(cents)}"`,
      ),
    ]),
    first: 2,
    columns: { day: 'B', amount: 'D', pieces: 'C' },
    typed: ['25000', '"25,000.00"'],
  },
];
