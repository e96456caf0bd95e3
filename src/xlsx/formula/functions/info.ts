/** Questions about a value: the IS functions, TYPE, N, ERROR.TYPE, and the functions that ask about the computer. */
import type { DefineFunction, PlainValue, WorksheetFunction } from '../types.ts';
import { isBlank, isError, isRef, MISSING, NA, VALUE } from '../values.ts';
import { firstOfBlock, type LiftedValue, lifted, liftedValues, plain } from './common.ts';

/** ERROR.TYPE's numbers; the other errors have none. */
const ERROR_NUMBERS: ReadonlyMap<string, number> = new Map([
  ['#NULL!', 1],
  ['#DIV/0!', 2],
  ['#VALUE!', 3],
  ['#REF!', 4],
  ['#NAME?', 5],
  ['#NUM!', 6],
  ['#N/A', 7],
  ['#GETTING_DATA', 8],
  ['#SPILL!', 9],
  ['#CALC!', 14],
]);

const READS_COMPUTER = 'which reads the layout and the computer, not just values';

export function info(def: DefineFunction): void {
  const asks = (name: string, question: (value: PlainValue) => boolean) =>
    def(name, 1, 1, (args, h) => lifted(args, h, ([value]) => question(plain(value))));
  asks('ISBLANK', isBlank);
  asks('ISNUMBER', value => typeof value === 'number');
  asks('ISTEXT', value => typeof value === 'string');
  asks('ISNONTEXT', value => typeof value !== 'string');
  asks('ISLOGICAL', value => typeof value === 'boolean');
  asks('ISERROR', isError);
  asks('ISERR', value => isError(value) && value.code !== '#N/A');
  asks('ISNA', value => isError(value) && value.code === '#N/A');
  def('ISEVEN', 1, 1, parity(0));
  def('ISODD', 1, 1, parity(1));
  def('ISREF', 1, 1, ([node], h) => isRef(h.ev(node!)));
  def('NA', 0, 0, () => NA);
  def('ERROR.TYPE', 1, 1, (args, h) =>
    lifted(args, h, ([value]) => {
      const one = plain(value);
      return (isError(one) ? ERROR_NUMBERS.get(one.code) : undefined) ?? NA;
    }),
  );
  def('TYPE', 1, 1, typeNumber);
  def('N', 1, 1, (args, h) => liftedValues([firstOfBlock(args[0]!, h)], h, ([value]) => asNumber(value)));

  const never = () => NA;
  def('CELL', 1, 2, never, { unsupported: READS_COMPUTER });
  def('INFO', 1, 1, never, { unsupported: 'which reads the computer it runs on' });
  def('ISFORMULA', 1, 1, never, { unsupported: 'not built yet' });
  def('FORMULATEXT', 1, 1, never, { unsupported: 'not built yet' });
}

/** ISEVEN and ISODD, the number cut toward zero. */
function parity(rest: 0 | 1): WorksheetFunction {
  return (args, h) =>
    lifted(args, h, ([value]) => {
      if (typeof value === 'boolean') return VALUE;
      const n = h.toNumber(plain(value));
      return isError(n) ? n : Math.trunc(Math.abs(n)) % 2 === rest;
    });
}

const typeNumber: WorksheetFunction = ([node], h) => {
  const value = h.ev(node!);
  if ((typeof value === 'object' && value.kind === 'array') || h.isMany(value)) return 64;
  const one = h.scalar(value);
  if (typeof one === 'string') return 2;
  if (typeof one === 'boolean') return 4;
  return isError(one) ? 16 : 1;
};

function asNumber(value: LiftedValue | undefined): PlainValue {
  if (typeof value === 'number') return value;
  if (typeof value === 'boolean') return value ? 1 : 0;
  return value !== undefined && value !== MISSING && isError(value) ? value : 0;
}
