/** The calls of a run: each with its variables, what it was handed, and what lasts from call to call. */
import { Budget } from './budget.ts';
import type { eventsOf } from './events.ts';
import { excelOf, type MacroWorld } from './excel.ts';
import type { IsVariant } from './operators.ts';
import { keyOf, kindOf, localsOf, type ModuleNames, placesOf, type Scope } from './scope.ts';
import type { Body, ExitOf, Expr, Proc } from './tree.ts';
import type {
  MacroArgument,
  MacroHost,
  MacroObject,
  MacroPlace,
  MacroStart,
  MacroValue,
  VariableKind,
} from './types.ts';
import { EMPTY, isObj, NOTHING, NotDone, VbaError } from './values.ts';
import {
  coerce,
  DEFAULTS,
  holdsObjects,
  LEFT_OUT,
  type Memory,
  type Slot,
  slotOf,
  type Variables,
  valueIn,
} from './variables.ts';
import { type Declared, isVariant } from './variants.ts';

/** One call of a procedure. */
export type Turn = {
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
export type Handed = MacroArgument & { readonly name?: string; readonly slot?: Slot };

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

/** Calls procedures, and holds what their names mean while they run. */
export abstract class Procedures {
  readonly xl: MacroWorld;
  protected readonly scope: Scope;
  protected readonly budget = new Budget();
  readonly #memory: Memory;
  protected line: number;
  #proc: Proc;

  constructor({ scope, main, host, start, happens, memory }: RunOf) {
    this.scope = scope;
    this.#memory = memory;
    this.#proc = main;
    this.line = main.line;
    this.xl = excelOf(host, start, { budget: this.budget, place: () => this.place(), happens });
  }

  place(): MacroPlace {
    return { module: this.#proc.module, line: this.line };
  }

  /** Carries out a body; answers what an Exit in it leaves. */
  protected abstract body(body: Body, turn: Turn): Leaving;

  protected abstract evalIn(e: Expr, turn: Turn): MacroValue;

  // ---- Procedures -----------------------------------------------------------------------------------------------------

  protected callProc(proc: Proc, given: readonly Handed[]): MacroValue {
    this.budget.enter(2);
    const [line, caller] = [this.line, this.#proc];
    const turn = this.turn(proc);
    this.#hand(turn, given);
    this.#proc = proc;
    this.#declare(turn);
    const leaving = this.body(proc.body, turn);
    if (leaving !== null && leaving !== 'sub' && leaving !== 'function') {
      throw new NotDone(`an Exit ${leaving} with nothing around it to leave is not run by this app`);
    }
    this.line = line;
    this.#proc = caller;
    this.budget.leave(2);
    return proc.kind === 'Function' ? valueIn(turn.vars.get(keyOf(proc.name))!) : EMPTY;
  }

  protected turn(proc: Proc): Turn {
    const module = this.scope.module(proc.module);
    const declared: Declared = {
      slot: key => this.slot(turn, key),
      isConstant: key => module.consts.has(key),
      proc: key => this.scope.procsOf(proc.module, key)[0],
      passes: () => this.budget.value(),
    };
    const turn: Turn = { proc, module, vars: new Map(), withs: [], isVariant: e => isVariant(e, declared) };
    return turn;
  }

  #declare(turn: Turn): void {
    const { proc, vars } = turn;
    const { vars: fresh, lasting, consts } = localsOf(proc);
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
      turn.lasts = held;
    }
    for (const constant of consts) {
      const value = this.constant(constant.e, vars, proc);
      const kind = constant.type === undefined ? 'variant' : (kindOf(constant.type, constant.name) ?? 'variant');
      vars.set(keyOf(constant.name), slotOf(kind, coerce(value, kind, false), true));
    }
  }

  /** What a constant is said to be. */
  protected constant(e: Expr, vars: Variables, proc: Proc): MacroValue {
    return this.evalIn(e, { ...this.turn(proc), vars });
  }

  /** Gives a procedure's parameters their values. */
  #hand(turn: Turn, given: readonly Handed[]): void {
    const { proc, vars } = turn;
    const handed = inPlace(proc, given);
    if (handed.length > proc.params.length) {
      throw new NotDone(`${proc.name} given more values than it takes (VBA refuses to run it)`);
    }
    for (const [at, { name, type, byval, optional, def }] of proc.params.entries()) {
      const kind = kindOf(type, name) ?? 'variant';
      const one = handed[at];
      let slot: Slot;
      if (one?.value === undefined) {
        if (!optional) throw new VbaError(449, 'Argument not optional');
        const left = kind === 'variant' ? LEFT_OUT : DEFAULTS[kind];
        slot = slotOf(kind, def ? this.#coerced(this.evalIn(def, turn), kind, false) : left);
      } else if (one.slot !== undefined && !byval && !one.slot.constant) {
        const from = one.slot.kind;
        if (kind !== from && kind !== 'variant') {
          throw new NotDone(
            `passing ${from} to ${proc.name}'s ${type} (VBA stops this with "ByRef argument type mismatch")`,
          );
        }
        slot = kind === from ? one.slot : { value: EMPTY, kind, constant: false, of: one.slot };
      } else {
        const set = isObj(one.value) && (kind === 'variant' || holdsObjects(kind));
        slot = slotOf(kind, this.#coerced(one.value, kind, set || (one.value === NOTHING && holdsObjects(kind))));
      }
      vars.set(keyOf(name), slot);
    }
  }

  #coerced(value: MacroValue, kind: VariableKind, set: boolean): MacroValue {
    // To be read as a number or a Boolean, a text is gone through.
    if (kind !== 'string' && kind !== 'variant') this.budget.read(value);
    return coerce(value, kind, set);
  }

  // ---- Names ----------------------------------------------------------------------------------------------------------

  protected slot({ vars, module }: Turn, key: string): Slot | undefined {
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

  /** A variable that nobody declared, made where it is first met. */
  protected made(name: string, { proc, vars, lasts }: Turn): Slot {
    const slot = slotOf(name.endsWith('$') ? 'string' : 'variant');
    vars.set(keyOf(name), slot);
    if (proc.static) lasts?.set(keyOf(name), slot);
    return slot;
  }
}

/** The values in the order of a procedure's parameters, those given by name at theirs. */
function inPlace(proc: Proc, given: readonly Handed[]): readonly (Handed | undefined)[] {
  if (given.every(({ name }) => name === undefined)) return given;
  const placed: (Handed | undefined)[] = given.filter(({ name }) => name === undefined);
  for (const one of given) {
    if (one.name === undefined) continue;
    const at = placesOf(proc).get(keyOf(one.name)) ?? -1;
    if (at < 0 || placed[at] !== undefined) {
      throw new NotDone(`${proc.name} given a value named ${one.name}, which it does not take (VBA refuses to run it)`);
    }
    placed[at] = one;
  }
  return placed;
}
