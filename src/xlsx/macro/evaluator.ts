/**
 * What a macro's values, names and calls come to while it runs. `run.ts` carries out the statements.
 */
import { Budget } from './budget.ts';
import { ANSWER_VARIANTS, BUILTINS } from './builtins.ts';
import type { eventsOf } from './events.ts';
import { excelOf, type MacroWorld } from './excel.ts';
import { calculate, compareSides, type IsVariant, logical, negated, turnedOver } from './operators.ts';
import { keyOf, kindOf, localsOf, type ModuleNames, placesOf, type Scope } from './scope.ts';
import type { Arg, Body, CallExpr, Comparison, ExitOf, Expr, Proc } from './tree.ts';
import type {
  MacroArgument,
  MacroHost,
  MacroObject,
  MacroPlace,
  MacroStart,
  MacroValue,
  VariableKind,
} from './types.ts';
import { EMPTY, isObj, NOTHING, plain, Refused, toBool, toStr, VbaError } from './values.ts';
import {
  coerce,
  DEFAULTS,
  give,
  holdsObjects,
  LEFT_OUT,
  type Memory,
  objectRequired,
  type Slot,
  slotOf,
  type Variables,
  valueIn,
} from './variables.ts';

/** One call of a procedure. */
export type Frame = {
  readonly proc: Proc;
  readonly module: ModuleNames;
  readonly vars: Variables;
  /** The objects of the Withs around the statement being carried out, the innermost last. */
  readonly withs: MacroObject[];
  readonly isVariant: IsVariant;
  /** In a Static procedure, what lasts from call to call: every variable but its parameters. */
  lasts?: Variables;
};

/** A value handed to a procedure, with the variable that it was named by. */
type Handed = MacroArgument & { readonly name?: string; readonly slot?: Slot };

/** What a statement leaves when it is an Exit. */
export type Leaving = ExitOf | null;

/** How a run reaches what is around it. */
export type RunOf = {
  readonly scope: Scope;
  readonly main: Proc;
  readonly host: MacroHost;
  readonly start: MacroStart;
  readonly happens: ReturnType<typeof eventsOf>;
  readonly memory: Memory;
};

export abstract class Evaluator {
  readonly xl: MacroWorld;
  readonly #scope: Scope;
  protected readonly budget = new Budget();
  readonly #memory: Memory;
  /** Sheets by the module that is their own. */
  readonly #homes: ReadonlyMap<string, number>;
  protected line: number;
  #proc: Proc;

  constructor({ scope, main, host, start, happens, memory }: RunOf) {
    this.#scope = scope;
    this.#memory = memory;
    this.#proc = main;
    this.line = main.line;
    this.xl = excelOf(host, start, { budget: this.budget, place: () => this.place(), happens });
    this.#homes = new Map(
      this.xl.sheets.flatMap(({ codeName, index }) => (codeName === null ? [] : [[codeName, index]])),
    );
  }

  place(): MacroPlace {
    return { module: this.#proc.module, line: this.line };
  }

  /** Carries out a body; answers what an Exit in it leaves. */
  protected abstract body(body: Body, frame: Frame): Leaving;

  // ---- Procedures -----------------------------------------------------------------------------------------------------

  protected callProc(proc: Proc, given: readonly Handed[]): MacroValue {
    this.budget.enter(2);
    const [line, caller] = [this.line, this.#proc];
    const frame = this.#frame(proc);
    this.#hand(frame, given);
    this.#proc = proc;
    this.#declare(frame);
    const leaving = this.body(proc.body, frame);
    if (leaving !== null && leaving !== 'sub' && leaving !== 'function') {
      throw new Refused(`an Exit ${leaving} with nothing around it to leave is not run by this app`);
    }
    this.line = line;
    this.#proc = caller;
    this.budget.leave(2);
    return proc.kind === 'Function' ? valueIn(frame.vars.get(keyOf(proc.name))!) : EMPTY;
  }

  #frame(proc: Proc): Frame {
    const module = this.#scope.module(proc.module);
    const frame: Frame = {
      proc,
      module,
      vars: new Map(),
      withs: [],
      isVariant: e => this.#isVariant(e, frame),
    };
    return frame;
  }

  #declare(frame: Frame): void {
    const { proc, vars } = frame;
    const { vars: fresh, kept: lasting, consts } = localsOf(proc);
    // Making a variable takes as long as working out a few values.
    this.budget.value(4 * (fresh.length + lasting.length));
    if (proc.kind === 'Function') vars.set(keyOf(proc.name), slotOf(kindOf(proc.returns, proc.name) ?? 'variant'));
    for (const { key, kind } of fresh) vars.set(key, slotOf(kind));
    if (lasting.length > 0 || proc.static) {
      const key = `${proc.module}.${proc.name}`.toLowerCase();
      let held = this.#memory.statics.get(key);
      if (held === undefined) this.#memory.statics.set(key, (held = new Map()));
      for (const one of lasting) if (!held.has(one.key)) held.set(one.key, slotOf(one.kind));
      for (const [at, slot] of held) vars.set(at, slot);
      frame.lasts = held;
    }
    for (const constant of consts) {
      const value = this.#constant(constant.e, vars, proc);
      const kind = constant.type === undefined ? 'variant' : (kindOf(constant.type, constant.name) ?? 'variant');
      vars.set(keyOf(constant.name), slotOf(kind, coerce(value, kind, false), true));
    }
  }

  /** What a constant is said to be. */
  #constant(e: Expr, vars: Variables, proc: Proc): MacroValue {
    return this.evalIn(e, { ...this.#frame(proc), vars });
  }

  /** Gives a procedure's parameters their values. */
  #hand(frame: Frame, given: readonly Handed[]): void {
    const { proc, vars } = frame;
    const handed = inPlace(proc, given);
    if (handed.length > proc.params.length) {
      throw new Refused(`${proc.name} given more values than it takes (VBA refuses to run it)`);
    }
    for (const [at, { name, type, byval, optional, def }] of proc.params.entries()) {
      const kind = kindOf(type, name) ?? 'variant';
      const one = handed[at];
      let slot: Slot;
      if (one?.value === undefined) {
        if (!optional) throw new VbaError(449, 'Argument not optional');
        const left = kind === 'variant' ? LEFT_OUT : DEFAULTS[kind];
        slot = slotOf(kind, def ? this.#held(this.evalIn(def, frame), kind, false) : left);
      } else if (one.slot !== undefined && !byval && !one.slot.constant) {
        const from = one.slot.kind;
        if (kind !== from && kind !== 'variant') {
          throw new Refused(
            `passing ${from} to ${proc.name}'s ${type} (VBA stops this with "ByRef argument type mismatch")`,
          );
        }
        slot = kind === from ? one.slot : { value: EMPTY, kind, constant: false, of: one.slot };
      } else {
        const set = isObj(one.value) && (kind === 'variant' || holdsObjects(kind));
        slot = slotOf(kind, this.#held(one.value, kind, set || (one.value === NOTHING && holdsObjects(kind))));
      }
      vars.set(keyOf(name), slot);
    }
  }

  #held(value: MacroValue, kind: VariableKind, set: boolean): MacroValue {
    // To be read as a number or a Boolean, a text is gone through.
    if (kind !== 'string' && kind !== 'variant') this.budget.read(value);
    return coerce(value, kind, set);
  }

  // ---- Names ----------------------------------------------------------------------------------------------------------

  protected slot({ vars, module }: Frame, key: string): Slot | undefined {
    return vars.get(key) ?? (module.vars.has(key) ? this.#moduleSlot(module, key) : undefined);
  }

  /** A module's variable, made when it is first asked for. */
  #moduleSlot({ tree, vars }: ModuleNames, key: string): Slot {
    let held = this.#memory.modules.get(tree.name);
    if (held === undefined) this.#memory.modules.set(tree.name, (held = new Map()));
    const known = held.get(key);
    if (known !== undefined) return known;
    const { name, type } = vars.get(key)!;
    const slot = slotOf(kindOf(type, name) ?? 'variant');
    held.set(key, slot);
    return slot;
  }

  /** A name's value when it is no variable; undefined when nothing has that name. */
  #named(name: string, key: string, frame: Frame): MacroValue | undefined {
    const constant = frame.module.consts.get(key);
    if (constant !== undefined) {
      this.budget.enter();
      const value = this.#constant(constant.e, new Map(), frame.proc);
      this.budget.leave();
      const kind = constant.type === undefined ? 'variant' : kindOf(constant.type, name);
      return coerce(value, kind ?? 'variant', false);
    }
    const proc = this.#scope.procsOf(frame.proc.module, key)[0];
    if (proc !== undefined) {
      if (proc.kind !== 'Function') throw new Refused(`${name} used as a value, though it is a Sub`);
      return this.callProc(proc, []);
    }
    const builtin = BUILTINS.get(name.toLowerCase());
    return builtin === undefined ? this.#global(name, [], frame) : builtin([], this.budget);
  }

  /** What Excel's objects make of a name with nothing before it; undefined when they know none. */
  #global(name: string, args: readonly MacroArgument[], { proc }: Frame): MacroValue | undefined {
    const found = this.xl.global(name);
    if (found === null) return undefined;
    if (!found.member) return found.value;
    // In a sheet's own module these are that sheet's.
    const home = proc.moduleKind === 'document' && OF_A_SHEET.has(name.toLowerCase()) && this.#homes.get(proc.module);
    return (typeof home === 'number' ? this.xl.sheet(home) : this.xl.app).get(name, args);
  }

  /** A variable that nobody declared, made where it is first met. */
  #made(name: string, { proc, vars, lasts }: Frame): Slot {
    const slot = slotOf(name.endsWith('$') ? 'string' : 'variant');
    vars.set(keyOf(name), slot);
    if (proc.static) lasts?.set(keyOf(name), slot);
    return slot;
  }

  #nameValue(name: string, frame: Frame): MacroValue {
    const key = keyOf(name);
    const slot = this.slot(frame, key);
    if (slot !== undefined) return valueIn(slot);
    const value = this.#named(name, key, frame);
    if (value !== undefined) return value;
    return this.#made(name, frame).value;
  }

  // ---- Values ---------------------------------------------------------------------------------------------------------

  protected evalIn(e: Expr, frame: Frame): MacroValue {
    this.budget.value();
    switch (e.k) {
      case 'num':
        return e;
      case 'str':
      case 'bool':
        return e.v;
      case 'name':
        return this.#nameValue(e.name, frame);
      case 'empty':
        return EMPTY;
      case 'nothing':
        return NOTHING;
      case 'null':
        throw new Refused('a value of the kind null is not worked out here yet');
      default:
    }
    this.budget.enter();
    const value = this.#compound(e, frame);
    this.budget.leave();
    return value;
  }

  #compound(
    e: Exclude<Expr, { k: 'num' | 'str' | 'bool' | 'name' | 'empty' | 'nothing' | 'null' }>,
    frame: Frame,
  ): MacroValue {
    switch (e.k) {
      case 'paren':
        return this.evalIn(e.e, frame);
      case 'member':
        return this.object(e.of, frame).get(e.name, []);
      case 'call':
        return this.#callValue(e, frame);
      case 'un': {
        const value = this.evalIn(e.e, frame);
        this.budget.read(value);
        return e.op === '+' ? value : e.op === '-' ? negated(value) : turnedOver(value);
      }
      default:
        return this.#binary(e.op, e.a, e.b, frame);
    }
  }

  #binary(op: string, a: Expr, b: Expr, frame: Frame): MacroValue {
    const x = this.evalIn(a, frame);
    const y = this.evalIn(b, frame);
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
        return this.holds(op, { value: x, e: a }, { value: y, e: b }, frame);
      default: {
        const [left, right] = [plain(x), plain(y)];
        if (op === '+' && typeof left === 'string' && typeof right === 'string') return this.#joined(left, right);
        this.budget.read(left);
        this.budget.read(right);
        return calculate(op, { value: left, e: a }, { value: right, e: b }, frame.isVariant);
      }
    }
  }

  #joined(a: string, b: string): string {
    // The longer text is not copied, only the shorter is new.
    this.budget.join(a.length, b.length);
    return a + b;
  }

  protected holds(
    op: Comparison,
    x: { value: MacroValue; e: Expr },
    y: { value: MacroValue; e: Expr },
    frame: Frame,
  ): boolean {
    const [a, b] = [plain(x.value), plain(y.value)];
    this.budget.read(a);
    this.budget.read(b);
    const order = compareSides({ value: a, e: x.e }, { value: b, e: y.e }, frame.isVariant);
    switch (op) {
      case '=':
        return order === 0;
      case '<>':
        return order !== 0;
      case '<':
        return order < 0;
      case '>':
        return order > 0;
      case '<=':
        return order <= 0;
      default:
        return order >= 0;
    }
  }

  protected truth(e: Expr, frame: Frame): boolean {
    const value = this.evalIn(e, frame);
    this.budget.read(value);
    return toBool(value);
  }

  /** The object before a member; the innermost With's when there is none. */
  protected object(of: Expr | undefined, frame: Frame): MacroObject {
    const value = of === undefined ? frame.withs.at(-1) : this.evalIn(of, frame);
    if (value === undefined) throw new Refused('a .name with no With around it');
    if (!isObj(value)) throw value === NOTHING ? notSet() : objectRequired();
    return value;
  }

  /** Whether an expression's answer is a Variant: what comparing and adding go by. */
  #isVariant(e: Expr, frame: Frame): boolean {
    this.budget.value();
    switch (e.k) {
      case 'num':
      case 'str':
      case 'bool':
        return false;
      case 'paren':
      case 'un':
        return this.#isVariant(e.e, frame);
      case 'bin':
        return this.#isVariant(e.a, frame) || this.#isVariant(e.b, frame);
      case 'member':
        return !TYPED_MEMBERS.has(e.name.toLowerCase());
      case 'call':
        return e.fn.k === 'name'
          ? this.#isVariantName(e.fn.name, frame, e.args)
          : e.fn.k !== 'member' || !TYPED_MEMBERS.has(e.fn.name.toLowerCase());
      case 'name':
        return this.#isVariantName(e.name, frame, null);
      default:
        return true;
    }
  }

  #isVariantName(name: string, frame: Frame, args: readonly Arg[] | null): boolean {
    const key = keyOf(name);
    const slot = this.slot(frame, key);
    if (slot !== undefined && (args === null || isObj(valueIn(slot)))) {
      // A constant without a kind has that of its value.
      return slot.kind === 'variant' ? !slot.constant : holdsObjects(slot.kind);
    }
    if (frame.module.consts.has(key)) return false;
    const proc = this.#scope.procsOf(frame.proc.module, key)[0];
    if (proc !== undefined) {
      const kind = kindOf(proc.returns, proc.name);
      return kind === null || kind === 'variant' || holdsObjects(kind);
    }
    const word = name.toLowerCase();
    if (!BUILTINS.has(word)) return this.xl.global(name)?.member !== false;
    // These answer in the kind of what they are given.
    if (args !== null && (word === 'int' || word === 'fix' || word === 'abs' || word === 'round')) {
      return args.some(({ e }) => e !== undefined && this.#isVariant(e, frame));
    }
    return ANSWER_VARIANTS.has(word);
  }

  // ---- Calls ----------------------------------------------------------------------------------------------------------

  #argsOf(args: readonly Arg[], frame: Frame): Handed[] {
    this.budget.enter();
    const given = args.map(({ e, name }) => {
      if (e === undefined) return {};
      const value = this.evalIn(e, frame);
      const slot = e.k === 'name' ? this.slot(frame, keyOf(e.name)) : undefined;
      return { value, ...(name !== undefined && { name }), ...(slot && { slot }) };
    });
    this.budget.leave();
    return given;
  }

  /** Values for Excel's own objects and VBA's functions, which take none by name here. */
  #unnamed(args: readonly Arg[], frame: Frame): Handed[] {
    if (args.some(({ name }) => name !== undefined)) throw new Refused('values given to Excel’s own by name (:=)');
    const given = this.#argsOf(args, frame);
    for (const { value } of given) this.budget.read(value);
    return given;
  }

  #callValue({ fn, args }: CallExpr, frame: Frame): MacroValue {
    if (fn.k === 'member') {
      const object = this.object(fn.of, frame);
      return object.get(fn.name, this.#unnamed(args, frame));
    }
    if (fn.k !== 'name') {
      const object = this.evalIn(fn, frame);
      if (!isObj(object)) throw objectRequired();
      return object.item(this.#unnamed(args, frame));
    }
    const { name } = fn;
    const key = keyOf(name);
    const slot = this.slot(frame, key);
    // Inside a Function its name with brackets calls it again.
    const isAgain = frame.proc.kind === 'Function' && key === keyOf(frame.proc.name) && frame.proc.params.length > 0;
    if (slot !== undefined && !isAgain) {
      const value = valueIn(slot);
      if (isObj(value)) return value.item(this.#unnamed(args, frame));
      if (value === NOTHING) throw notSet();
      throw new Refused(
        `${name} given values in brackets, though it holds no object (a list of values is not run here yet)`,
      );
    }
    const proc = isAgain ? frame.proc : this.#scope.procsOf(frame.proc.module, key)[0];
    if (proc !== undefined) return this.callProc(proc, this.#argsOf(args, frame));
    const builtin = BUILTINS.get(name.toLowerCase());
    const given = this.#unnamed(args, frame);
    if (builtin !== undefined)
      return builtin(
        given.map(({ value }) => value ?? EMPTY),
        this.budget,
      );
    const value = this.#global(name, given, frame);
    if (value === undefined) throw new Refused(`${name} is not known here`);
    return value;
  }

  protected callStatement(target: Expr, args: readonly Arg[], isCall: boolean, frame: Frame): void {
    if (target.k === 'call') {
      const proc =
        target.fn.k === 'name' ? this.#scope.procsOf(frame.proc.module, keyOf(target.fn.name))[0] : undefined;
      if (!isCall && proc !== undefined && target.args.length > 0) {
        // Without Call the brackets are the value's own, so what is passed is a copy.
        if (target.args.length > 1)
          throw new Refused('a call given several values in brackets (VBA refuses to read it)');
        const [{ name: _, slot: _slot, ...copy }] = this.#argsOf(target.args, frame) as [Handed];
        // The comma after the bracket reads as a place left empty.
        this.callProc(proc, [copy, ...this.#argsOf(args.slice(1), frame)]);
        return;
      }
      if (args.length > 0) throw new Refused('a call given values both in brackets and after them');
      this.#callValue(target, frame);
      return;
    }
    if (target.k === 'member') {
      this.object(target.of, frame).call(target.name, this.#unnamed(args, frame));
      return;
    }
    if (target.k !== 'name') throw new Refused('that call');
    const { name } = target;
    const proc = this.#scope.procsOf(frame.proc.module, keyOf(name))[0];
    if (proc !== undefined) {
      this.callProc(proc, this.#argsOf(args, frame));
      return;
    }
    const given = this.#unnamed(args, frame);
    if (this.xl.global(name)?.member) this.#global(name, given, frame);
    else {
      const builtin = BUILTINS.get(name.toLowerCase());
      if (builtin === undefined) throw new Refused(`${name} is not known here`);
      builtin(
        given.map(({ value }) => value),
        this.budget,
      );
    }
  }

  protected assign(target: Expr, value: MacroValue, set: boolean, frame: Frame): void {
    if (target.k === 'name') {
      const key = keyOf(target.name);
      let slot = this.slot(frame, key);
      if (slot === undefined) {
        if (frame.module.consts.has(key)) throw new Refused('giving a constant a value');
        const isTaken =
          this.#scope.procsOf(frame.proc.module, key).length > 0 ||
          BUILTINS.has(target.name.toLowerCase()) ||
          this.xl.global(target.name) !== null;
        if (isTaken) throw new Refused(`giving ${target.name} a value`);
        slot = this.#made(target.name, frame);
      }
      if (slot.kind !== 'string' && slot.kind !== 'variant') this.budget.read(value);
      give(slot, value, set);
      return;
    }
    this.budget.read(value);
    if (target.k === 'member') {
      const object = this.object(target.of, frame);
      if (set) throw new Refused('Set given to a property');
      object.set(target.name, value);
    } else if (target.k === 'call') {
      const object = this.#callValue(target, frame);
      if (!isObj(object)) throw new Refused('giving a value to what a Function answered');
      if (set) throw new Refused('Set given to a property');
      object.set('Value', value);
    } else throw new Refused('giving that a value');
  }
}

const OF_A_SHEET: ReadonlySet<string> = new Set(['range', 'cells', 'rows', 'columns']);

/** Members that answer in a kind of their own, not in a Variant. */
const TYPED_MEMBERS: ReadonlySet<string> = new Set(
  'row column count name address screenupdating displayalerts enableevents'.split(' '),
);

export const notSet = (): VbaError => new VbaError(91, 'Object variable or With block variable not set');

/** The values in the order of a procedure's parameters, those given by name at theirs. */
function inPlace(proc: Proc, given: readonly Handed[]): readonly (Handed | undefined)[] {
  if (given.every(({ name }) => name === undefined)) return given;
  const placed: (Handed | undefined)[] = given.filter(({ name }) => name === undefined);
  for (const one of given) {
    if (one.name === undefined) continue;
    const at = placesOf(proc).get(keyOf(one.name)) ?? -1;
    if (at < 0 || placed[at] !== undefined) {
      throw new Refused(`${proc.name} given a value named ${one.name}, which it does not take (VBA refuses to run it)`);
    }
    placed[at] = one;
  }
  return placed;
}
