import assert from 'node:assert/strict';
import { test } from 'node:test';
import { FUNCTIONS } from '../../xlsx/formula/functions/index.ts';
import { FUNCTION_HELP, FUNCTION_NAMES } from './fnhelp.ts';

/** Known to the calculator, and not for a typed formula. */
const LEFT_OUT =
  'ANCHORARRAY ISREF AREAS OFFSET INDIRECT RAND RANDBETWEEN RANDARRAY NOW CELL INFO ISFORMULA FORMULATEXT GEOMEAN DOLLAR';

test('every function a typed formula may use has its help, and no other', () => {
  const typed = [...FUNCTIONS.keys()].filter(name => !LEFT_OUT.split(' ').includes(name));
  assert.deepEqual([...FUNCTION_HELP.keys()].sort(), typed.sort());
  assert.deepEqual(
    FUNCTION_NAMES.filter(name => name.startsWith('CEIL')),
    ['CEILING', 'CEILING.MATH', 'CEILING.PRECISE'],
  );
});

test('the arguments named are those the calculator takes', () => {
  for (const [name, [args, does]] of FUNCTION_HELP) {
    const { min, max } = FUNCTIONS.get(name)!;
    const named = args.split(', ').filter(arg => arg !== '' && !arg.startsWith('…'));
    const needed = named.filter(arg => !arg.startsWith('['));
    assert.equal(needed.length, min, `${name} takes at least ${min}`);
    if (args.includes('…')) assert.ok(max > 250, `${name} takes no more than ${max}`);
    else assert.equal(named.length, name === 'PI' ? 0 : max, `${name} takes at most ${max}`);
    assert.match(does, /^[A-Z0-9].{4,130}\.$/, `${name} is said in one sentence`);
  }
});
