/** What values, names and calls come to while a macro runs; `run.ts` carries out its statements. */
import { compares } from '../numbers/formatcode.ts';
import { BUILTINS } from './builtins.ts';
import { calculate, compareSides, logical, negated, turnedOver } from './operators.ts';
import { type Handed, Procedures, type RunOf, type Turn } from './procedures.ts';
import { keyOf, kindOf } from './scope.ts';
import type { Arg, CallExpr, Comparison, Expr } from './tree.ts';
import type { MacroArgument, MacroObject, MacroValue } from './types.ts';
import { EMPTY, isObj, NOTHING, NotDone, plain, toBool, toStr, VbaError } from './values.ts';
import { coerce, give, objectRequired, valueIn } from './variables.ts';

/**
 * Works out the value of each expression and carries out calls and assignments, with `turn`
 * supplying the running procedure, its module and its open With objects. `evalIn` is the way in:
 * it answers plain values and names itself and hands nested kinds to `#compound`, which calls back
 * into `evalIn` for their parts. A bare name is tried as variable, constant, procedure, VBA
 * function and Excel global in that order, and becomes a new variable only when all of these fail.
 * Work is charged to the shared `budget` as it goes, so a costly macro is stopped from inside
 * these methods.
 */
export abstract class Evaluator extends Procedures {
  /** Sheets by the module that is their own. */
  readonly #homes: ReadonlyMap<string, number>;

  /**
   * `super` has to come first, since `this.xl` cannot be read before it. Sheets without a code
   * name are left out, so no module ever leads to them.
   */
  constructor(run: RunOf) {
    super(run);
    this.#homes = new Map(
      this.xl.sheets.flatMap(({ codeName, index }) => (codeName === null ? [] : [[codeName, index]])),
    );
  }

  // ---- Names ----------------------------------------------------------------------------------------------------------

  /** A name's value when it is no variable; undefined when nothing has that name. */
  #named(name: string, key: string, turn: Turn): MacroValue | undefined {
    const constant = turn.module.consts.get(key);
    if (constant !== undefined) {
      this.budget.enter();
      const value = this.constant(constant.e, new Map(), turn.proc);
      this.budget.leave();
      // A constant declared without a type, or with one that `kindOf` cannot place, is treated as
      // a variant.
      const kind = constant.type === undefined ? 'variant' : kindOf(constant.type, name);
      return coerce(value, kind ?? 'variant', false);
    }
    const proc = this.scope.procsOf(turn.proc.module, key)[0];
    // A procedure named without brackets is called with no values. This comes before the VBA
    // functions, so a macro's own function hides a built-in one of the same name.
    if (proc !== undefined) {
      if (proc.kind !== 'Function') throw new NotDone(`${name} used as a value, though it is a Sub`);
      return this.callProc(proc, []);
    }
    const builtin = BUILTINS.get(name.toLowerCase());
    return builtin === undefined ? this.#global(name, [], turn) : builtin([], this.budget);
  }

  /** What Excel's objects make of a name with nothing before it; undefined when they know none. */
  #global(name: string, args: readonly MacroArgument[], { proc }: Turn): MacroValue | undefined {
    const found = this.xl.global(name);
    if (found === null) return undefined;
    // Excel's constants and the application itself are complete values, so `args` plays no part
    // for them.
    if (!found.member) return found.value;
    // In a sheet's own module these are that sheet's.
    const home = proc.moduleKind === 'document' && OF_A_SHEET.has(name.toLowerCase()) && this.#homes.get(proc.module);
    // The test is for a number and not for truth, because sheet index 0 is a valid home and would
    // otherwise fall through to the application.
    return (typeof home === 'number' ? this.xl.sheet(home) : this.xl.app).get(name, args);
  }

  #nameValue(name: string, turn: Turn): MacroValue {
    const key = keyOf(name);
    const slot = this.slot(turn, key);
    // A variable hides everything else of the same name, so the slot is asked first.
    if (slot !== undefined) return valueIn(slot);
    const value = this.#named(name, key, turn);
    if (value !== undefined) return value;
    return this.made(name, turn).value;
  }

  // ---- Values ---------------------------------------------------------------------------------------------------------

  protected override evalIn(e: Expr, turn: Turn): MacroValue {
    this.budget.value();
    switch (e.k) {
      case 'num':
        // The node itself serves as the value, which keeps the number's type `vt` beside `v`.
        return e;
      case 'str':
      case 'bool':
        return e.v;
      case 'name':
        return this.#nameValue(e.name, turn);
      case 'empty':
        return EMPTY;
      case 'nothing':
        return NOTHING;
      case 'null':
        throw new NotDone('a value of the kind null is not worked out here yet');
      default:
    }
    // Only nested kinds enter the budget. For `a + 1` with `a` a variable, `value()` is counted
    // three times but `enter` is called once, for the sum.
    this.budget.enter();
    const value = this.#compound(e, turn);
    this.budget.leave();
    return value;
  }

  #compound(
    e: Exclude<Expr, { k: 'num' | 'str' | 'bool' | 'name' | 'empty' | 'nothing' | 'null' }>,
    turn: Turn,
  ): MacroValue {
    switch (e.k) {
      case 'paren':
        return this.evalIn(e.e, turn);
      case 'member':
        // A missing `e.of` is left to `object`, which then takes the innermost With.
        return this.object(e.of, turn).get(e.name, []);
      case 'call':
        return this.#callValue(e, turn);
      case 'un': {
        const value = this.evalIn(e.e, turn);
        this.budget.read(value);
        return e.op === '+' ? value : e.op === '-' ? negated(value) : turnedOver(value);
      }
      default:
        return this.#binary(e.op, e.a, e.b, turn);
    }
  }

  #binary(op: string, a: Expr, b: Expr, turn: Turn): MacroValue {
    // Both sides are worked out before the operator is looked at, so `And` and `Or` do not stop
    // early: in `False And f(1)`, `f` still runs.
    const x = this.evalIn(a, turn);
    const y = this.evalIn(b, turn);
    switch (op) {
      case '&':
        return this.#joined(toStr(x), toStr(y));
      case 'and':
      case 'or':
      case 'xor':
      case 'eqv':
      case 'imp':
        this.budget.read(x);
        this.budget.read(y);
        return logical(op, x, y);
      case '=':
      case '<>':
      case '<':
      case '>':
      case '<=':
      case '>=':
        return this.isSo(op, { value: x, e: a }, { value: y, e: b }, turn);
      default: {
        const [left, right] = [plain(x), plain(y)];
        // Plus joins only when both sides are text: "1" + "2" gives "12", while "1" + 2 goes on to
        // `calculate`.
        if (op === '+' && typeof left === 'string' && typeof right === 'string') return this.#joined(left, right);
        this.budget.read(left);
        this.budget.read(right);
        return calculate(op, { value: left, e: a }, { value: right, e: b }, turn.isVariant);
      }
    }
  }

  /**
   * The charge comes before the text is built, so a join beyond the budget stops before it takes
   * up memory. Joining "abc" and "de" charges `join(3, 2)`.
   */
  #joined(a: string, b: string): string {
    // The longer text is not copied, only the shorter is new.
    this.budget.join(a.length, b.length);
    return a + b;
  }

  /**
   * Takes values already worked out together with their expressions, so a subclass can compare one
   * value several times without running its expression again.
   */
  protected isSo(
    op: Comparison,
    x: { value: MacroValue; e: Expr },
    y: { value: MacroValue; e: Expr },
    turn: Turn,
  ): boolean {
    const [a, b] = [plain(x.value), plain(y.value)];
    this.budget.read(a);
    this.budget.read(b);
    return compares(op, compareSides({ value: a, e: x.e }, { value: b, e: y.e }, turn.isVariant));
  }

  protected truth(e: Expr, turn: Turn): boolean {
    const value = this.evalIn(e, turn);
    this.budget.read(value);
    return toBool(value);
  }

  /** The object before a member; the innermost With's when there is none. */
  protected object(of: Expr | undefined, turn: Turn): MacroObject {
    const value = of === undefined ? turn.withs.at(-1) : this.evalIn(of, turn);
    if (value === undefined) throw new NotDone('a .name with no With around it');
    // Nothing raises error 91, as an object variable that was never set does; any other value that
    // is no object gets the object-required error.
    if (!isObj(value)) throw value === NOTHING ? notSet() : objectRequired();
    return value;
  }

  // ---- Calls ----------------------------------------------------------------------------------------------------------

  #argsOf(args: readonly Arg[], turn: Turn): Handed[] {
    this.budget.enter();
    const given = args.map(({ e, name }) => {
      // A place left empty still takes up its position, so `f(1, , 3)` hands over three entries,
      // the middle one without a value.
      if (e === undefined) return {};
      const value = this.evalIn(e, turn);
      // Only a bare name passes its slot, which ties the argument to the caller's variable; `(x)`
      // is a paren node and passes a value alone. The slot is looked up after `evalIn`, because
      // that may just have made the variable.
      const slot = e.k === 'name' ? this.slot(turn, keyOf(e.name)) : undefined;
      return { value, ...(name !== undefined && { name }), ...(slot && { slot }) };
    });
    this.budget.leave();
    return given;
  }

  /** Values for Excel's own objects and VBA's functions, which take none by name here. */
  #unnamed(args: readonly Arg[], turn: Turn): Handed[] {
    // Refused before any argument is worked out, so no function in the list has run by then.
    if (args.some(({ name }) => name !== undefined)) throw new NotDone('values given to Excel’s own by name (:=)');
    const given = this.#argsOf(args, turn);
    for (const { value } of given) this.budget.read(value);
    return given;
  }

  #callValue({ fn, args }: CallExpr, turn: Turn): MacroValue {
    if (fn.k === 'member') {
      const object = this.object(fn.of, turn);
      return object.get(fn.name, this.#unnamed(args, turn));
    }
    if (fn.k !== 'name') {
      // Covers brackets after something that is neither name nor member, such as the second pair
      // in `f(1)(2)`: the first call must answer an object, whose item is then taken.
      const object = this.evalIn(fn, turn);
      if (!isObj(object)) throw objectRequired();
      return object.item(this.#unnamed(args, turn));
    }
    const { name } = fn;
    const key = keyOf(name);
    const slot = this.slot(turn, key);
    // Inside a Function its name with brackets calls it again.
    const isAgain = turn.proc.kind === 'Function' && key === keyOf(turn.proc.name) && turn.proc.params.length > 0;
    // A Function without parameters is not called again here, so its name with brackets is treated
    // like any other variable that has a slot.
    if (slot !== undefined && !isAgain) {
      const value = valueIn(slot);
      if (isObj(value)) return value.item(this.#unnamed(args, turn));
      if (value === NOTHING) throw notSet();
      throw new NotDone(
        `${name} given values in brackets, though it holds no object (a list of values is not run here yet)`,
      );
    }
    const proc = isAgain ? turn.proc : this.scope.procsOf(turn.proc.module, key)[0];
    if (proc !== undefined) return this.callProc(proc, this.#argsOf(args, turn));
    const builtin = BUILTINS.get(name.toLowerCase());
    const given = this.#unnamed(args, turn);
    // Places left empty reach the function as Empty.
    if (builtin !== undefined)
      return builtin(
        given.map(({ value }) => value ?? EMPTY),
        this.budget,
      );
    const value = this.#global(name, given, turn);
    if (value === undefined) throw new NotDone(`${name} is not known here`);
    return value;
  }

  protected callStatement(target: Expr, args: readonly Arg[], isCall: boolean, turn: Turn): void {
    if (target.k === 'call') {
      const proc = target.fn.k === 'name' ? this.scope.procsOf(turn.proc.module, keyOf(target.fn.name))[0] : undefined;
      // `Foo (x), 2` arrives as the call `Foo(x)` followed by an empty place and 2. The empty
      // place is dropped by `slice(1)`, leaving `x` and 2 as the two values.
      if (!isCall && proc !== undefined && target.args.length > 0) {
        // Without Call the brackets are the value's own, so what is passed is a copy.
        if (target.args.length > 1)
          throw new NotDone('a call given several values in brackets (VBA refuses to read it)');
        // Dropping `slot` cuts the tie to the caller's variable, so a change made by the procedure
        // does not come back to it.
        const [{ name: _, slot: _slot, ...copy }] = this.#argsOf(target.args, turn) as [Handed];
        // The comma after the bracket reads as a place left empty.
        this.callProc(proc, [copy, ...this.#argsOf(args.slice(1), turn)]);
        return;
      }
      if (args.length > 0) throw new NotDone('a call given values both in brackets and after them');
      // Reached with Call, or when the name is no procedure of the macro or its brackets are
      // empty. The answer is dropped, and arguments keep their slots.
      this.#callValue(target, turn);
      return;
    }
    if (target.k === 'member') {
      this.object(target.of, turn).call(target.name, this.#unnamed(args, turn));
      return;
    }
    if (target.k !== 'name') throw new NotDone('that call');
    const { name } = target;
    const proc = this.scope.procsOf(turn.proc.module, keyOf(name))[0];
    if (proc !== undefined) {
      this.callProc(proc, this.#argsOf(args, turn));
      return;
    }
    const given = this.#unnamed(args, turn);
    // In a statement Excel's members are tried before VBA's functions, the reverse of the order
    // used for values.
    if (this.xl.global(name)?.member) this.#global(name, given, turn);
    else {
      const builtin = BUILTINS.get(name.toLowerCase());
      if (builtin === undefined) throw new NotDone(`${name} is not known here`);
      builtin(
        given.map(({ value }) => value),
        this.budget,
      );
    }
  }

  protected assign(target: Expr, value: MacroValue, set: boolean, turn: Turn): void {
    if (target.k === 'name') {
      const key = keyOf(target.name);
      let slot = this.slot(turn, key);
      if (slot === undefined) {
        // A name that already means something else is refused rather than hidden by a new
        // variable; only a wholly unknown name gets one made.
        if (turn.module.consts.has(key)) throw new NotDone('giving a constant a value');
        const isTaken =
          this.scope.procsOf(turn.proc.module, key).length > 0 ||
          BUILTINS.has(target.name.toLowerCase()) ||
          this.xl.global(target.name) !== null;
        if (isTaken) throw new NotDone(`giving ${target.name} a value`);
        slot = this.made(target.name, turn);
      }
      if (slot.kind !== 'string' && slot.kind !== 'variant') this.budget.read(value);
      give(slot, value, set);
      return;
    }
    this.budget.read(value);
    if (target.k === 'member') {
      // The object is worked out before Set is refused, so calls within the target have already
      // run by then.
      const object = this.object(target.of, turn);
      if (set) throw new NotDone('Set given to a property');
      object.set(target.name, value);
    } else if (target.k === 'call') {
      const object = this.#callValue(target, turn);
      if (!isObj(object)) throw new NotDone('giving a value to what a Function answered');
      if (set) throw new NotDone('Set given to a property');
      // `Cells(1, 2) = 5` first fetches the object that `Cells(1, 2)` answers, then sets its
      // `Value` to 5.
      object.set('Value', value);
    } else throw new NotDone('giving that a value');
  }
}

/**
 * Entries must be in lower case, because the name is lowered before it is looked up.
 */
const OF_A_SHEET: ReadonlySet<string> = new Set(['range', 'cells', 'rows', 'columns']);

export const notSet = (): VbaError => new VbaError(91, 'Object variable or With block variable not set');
