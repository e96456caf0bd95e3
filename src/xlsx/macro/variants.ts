/**
 * Whether an expression's answer is a Variant, whatever it holds now: comparing and adding numbers and texts go by it.
 */
import { ANSWER_VARIANTS, BUILTINS } from './builtins.ts';
import { globalKind } from './excel.ts';
import { keyOf, kindOf } from './scope.ts';
import type { Arg, Expr, Proc } from './tree.ts';
import { isObj } from './values.ts';
import { holdsObjects, type Slot, valueIn } from './variables.ts';

/** What names mean where the expression stands, by their keys. */
export type Declared = {
  readonly slot: (key: string) => Slot | undefined;
  readonly isConstant: (key: string) => boolean;
  readonly proc: (key: string) => Proc | undefined;
  /** Told of every expression looked at, of which there can be many. */
  readonly passes: () => void;
};

/** Members that answer in a kind of their own. */
const TYPED_MEMBERS: ReadonlySet<string> = new Set(
  'row column count name address screenupdating displayalerts enableevents'.split(' '),
);

export function isVariant(e: Expr, declared: Declared): boolean {
  declared.passes();
  switch (e.k) {
    case 'num':
    case 'str':
    case 'bool':
      return false;
    case 'paren':
    case 'un':
      return isVariant(e.e, declared);
    case 'bin':
      return isVariant(e.a, declared) || isVariant(e.b, declared);
    case 'member':
      return !TYPED_MEMBERS.has(e.name.toLowerCase());
    case 'call':
      return e.fn.k === 'name'
        ? isVariantName(e.fn.name, declared, e.args)
        : e.fn.k !== 'member' || !TYPED_MEMBERS.has(e.fn.name.toLowerCase());
    case 'name':
      return isVariantName(e.name, declared, null);
    default:
      return true;
  }
}

function isVariantName(name: string, declared: Declared, args: readonly Arg[] | null): boolean {
  const key = keyOf(name);
  const slot = declared.slot(key);
  if (slot !== undefined && (args === null || isObj(valueIn(slot)))) {
    // A constant without a kind has that of its value.
    return slot.kind === 'variant' ? !slot.constant : holdsObjects(slot.kind);
  }
  if (declared.isConstant(key)) return false;
  const proc = declared.proc(key);
  if (proc !== undefined) {
    const kind = kindOf(proc.returns, proc.name);
    return kind === null || kind === 'variant' || holdsObjects(kind);
  }
  const word = name.toLowerCase();
  if (!BUILTINS.has(word)) return globalKind(name) !== 'constant';
  // These answer in the kind of what they are given.
  if (args !== null && (word === 'int' || word === 'fix' || word === 'abs' || word === 'round')) {
    return args.some(({ e }) => e !== undefined && isVariant(e, declared));
  }
  return ANSWER_VARIANTS.has(word);
}
