/** What a number is to a macro, for the format that its cell has. */
import { categoryOf } from '../numbers/typing.ts';

/** Money of any country: its sign, alone or in the brackets that carry one; `[$-409]` only names a language. */
const MONEY = /\p{Sc}|\[\$[^\]-]/u;

/** `money` is this computer's sign for it, which can be letters. */
export function shownAs(code: string, money = '$'): 'number' | 'date' | 'money' {
  if (categoryOf(code) === 'date') return 'date';
  const plain = code.replace(/\[\$-[^\]]*\]/g, '');
  return MONEY.test(plain) || (money !== '' && plain.includes(money)) ? 'money' : 'number';
}
