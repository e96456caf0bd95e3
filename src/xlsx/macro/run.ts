/**
 * Runs a macro as Excel runs it: looked at whole first, then carried out statement by statement over Excel's objects.
 *
 * Nothing is undone here: every change goes through the host inside one change of the caller's, which takes it back when
 * the run does not end well.
 */

import { isBlock } from './cells.ts';
import { checkRun } from './checkrun.ts';
import { Evaluator, notSet } from './evaluator.ts';
import { eventsOf } from './events.ts';
import { calculate } from './operators.ts';
import { parseProject } from './parse.ts';
import type { Leaving, Turn } from './procedures.ts';
import { keyOf, Scope } from './scope.ts';
import type { Body, Comparison, Condition, Expr, Proc, Statement, Test } from './tree.ts';
import type { MacroHost, MacroMemory, MacroPlace, MacroRun, MacroStart, MacroValue, ModuleKind } from './types.ts';
import {
  HostRefusal,
  isObj,
  NOTHING,
  NotDone,
  notRun,
  num,
  plain,
  toBool,
  toNum,
  VbaError,
  withDecimal,
} from './values.ts';
import { give, type Memory, memoryOf, objectRequired, remembered, valueIn } from './variables.ts';

export { MAX_STEPS, MOST } from './budget.ts';
export { check } from './check.ts';

/** A module of the project as its reader gives it. */
export type RunModule = { readonly name: string; readonly kind: ModuleKind; readonly code: string | null };

/**
 * Refuses up front, with ok false, a macro that cannot be found, cannot be started by hand or
 * fails the check; only then is a Run built and anything carried out.
 */
export function runMacro(
  modules: readonly RunModule[],
  macro: { readonly module: string; readonly name: string },
  host: MacroHost,
  start: MacroStart,
  memory?: MacroMemory | null,
): MacroRun {
  const project = parseProject(modules);
  // The macro's name matches in any case, but the module's name has to match exactly, since
  // several modules may hold a procedure of the same name.
  const proc = project.procs.get(macro.name.toLowerCase())?.find(({ module }) => module === macro.module);
  if (proc === undefined) {
    return { ok: false, why: `There is no macro ${macro.module}.${macro.name} in this workbook now.` };
  }
  // One parameter is enough to refuse, even an optional one, because the run calls the macro with
  // an empty argument list.
  if (proc.kind !== 'Sub' || proc.params.length > 0) {
    return { ok: false, why: `${proc.name} is not a macro a person can run.` };
  }
  const scope = new Scope(project);
  const problem = checkRun(project, scope, proc, host);
  if (problem !== null) {
    // The reason opens a sentence here, so its first letter is raised; it must not be empty. Of
    // the refusals made here, this alone carries before and a place.
    const why = problem.why[0]!.toUpperCase() + problem.why.slice(1);
    return { ok: false, why, before: true, place: problem.place };
  }

  // The whole run is passed as a callback, so everything from the first statement to the wording
  // of a failure happens inside withDecimal.
  return withDecimal(host.decimal(), () => carriedOut(scope, proc, host, start, eventsOf(project), memoryOf(memory)));
}

function carriedOut(
  scope: Scope,
  main: Proc,
  host: MacroHost,
  start: MacroStart,
  happens: ReturnType<typeof eventsOf>,
  memory: Memory,
): MacroRun {
  const run = new Run({ scope, main, host, start, happens, memory });
  try {
    // End empties what would have lasted.
    const lasts = run.ends(main) ? memoryOf(null) : memory;
    return { ok: true, state: run.xl.state, memory: remembered(lasts) };
  } catch (stop) {
    return stopped(stop, run.place());
  }
}

/**
 * Turns what was thrown into an answer for the caller. A HostRefusal that knows its own place is
 * reported there; everything else is reported where the run stood.
 */
function stopped(stop: unknown, at: MacroPlace): MacroRun {
  const stopAt = (stop instanceof HostRefusal ? stop.place : null) ?? at;
  const { line, module } = stopAt;
  const place = `line ${line} of ${module}`;
  if (stop instanceof VbaError) {
    const why =
      `Excel stops this macro at ${place} with “${stop.message}” (error ${stop.number}). ` +
      'So does this app — and takes back what it had changed.';
    return { ok: false, why, line, place: stopAt };
  }
  if (stop instanceof NotDone) {
    const why =
      `At ${place}, this macro reaches what this app does not run yet: ${notRun(stop.message)}. ` +
      'So it is stopped, and what it had changed is taken back.';
    return { ok: false, why, line, place: stopAt };
  }
  if (stop instanceof HostRefusal) {
    const why = `At ${place}: ${stop.why} So the macro is stopped, and what it had changed is taken back.`;
    return { ok: false, why, line, place: stopAt };
  }
  // Any other error is no outcome of the macro, so it goes on to the caller instead of being
  // worded as one.
  throw stop;
}

/** Thrown by an End statement: the run is over, and well. */
class Ended extends Error {}

/**
 * Adds the carrying out of statements to Evaluator, which works out expressions and calls. A
 * statement answers null to go on, or the word of an Exit. That word climbs through the bodies
 * around it until a loop of its kind turns it into null: Exit For within an If passes the If's
 * body and the loop's body, then stops in #for or #forEach.
 */
class Run extends Evaluator {
  /** Carries out the macro; answers whether an End statement ended it. */
  ends(main: Proc): boolean {
    let isEnded = false;
    try {
      this.callProc(main, []);
    } catch (stop) {
      if (!(stop instanceof Ended)) throw stop;
      isEnded = true;
    }
    // Reached after a normal finish and after End alike, but not after an error, which has been
    // thrown on by then.
    this.xl.settle();
    return isEnded;
  }

  // ---- Statements -----------------------------------------------------------------------------------------------------

  #tick(line: number): void {
    this.budget.step();
    this.line = line;
  }

  protected override body(body: Body, turn: Turn): Leaving {
    this.budget.enter();
    for (const statement of body) {
      // Counted before the statement runs, so that whatever it throws finds its own line already
      // set.
      this.#tick(statement.line);
      const leaving = this.#exec(statement, turn);
      if (leaving !== null) {
        this.budget.leave();
        return leaving;
      }
    }
    this.budget.leave();
    return null;
  }

  #exec(statement: Statement, turn: Turn): Leaving {
    switch (statement.k) {
      case 'assign': {
        // The value comes before the target, so x = x + 1 reads the old x.
        const value = this.evalIn(statement.e, turn);
        this.assign(statement.target, value, statement.set, turn);
        return null;
      }
      case 'call':
        this.callStatement(statement.target, statement.args ?? [], statement.word === true, turn);
        return null;
      case 'if': {
        // Conditions are tried in order and those after the first true one are not worked out, so
        // a call in a later ElseIf does not happen.
        const branch = statement.branches.find(({ cond }) => this.truth(cond, turn));
        const body = branch?.body ?? statement.else;
        return body === undefined ? null : this.body(body, turn);
      }
      case 'for':
      case 'foreach':
      case 'do': {
        this.budget.enter();
        const leaving = this.#loop(statement, turn);
        this.budget.leave();
        return leaving;
      }
      case 'select': {
        // The subject is worked out once, however many cases are compared with it.
        const subject = { value: this.evalIn(statement.subject, turn), e: statement.subject };
        const found = statement.cases.find(({ tests }) => tests.some(test => this.#matches(subject, test, turn)));
        const body = found?.body ?? statement.else;
        return body === undefined ? null : this.body(body, turn);
      }
      case 'with': {
        const object = this.evalIn(statement.obj, turn);
        if (!isObj(object)) throw object === NOTHING ? notSet() : objectRequired();
        turn.withs.push(object);
        const leaving = this.body(statement.body, turn);
        // Popped for an Exit inside the block too, or later statements would still see this object
        // as the innermost With.
        turn.withs.pop();
        return leaving;
      }
      case 'exit':
        return statement.what;
      case 'end':
        throw new Ended();
      case 'nop':
        for (const e of statement.values ?? []) {
          // Worked out even when nothing is asserted, so an error in a Debug.Print value still
          // stops the macro.
          const value = plain(this.evalIn(e, turn));
          if (statement.asserts && !toBool(value)) {
            throw new NotDone('Debug.Assert pauses here in the VBA editor, which this app does not have');
          }
        }
        return null;
      // Declared as the procedure was called.
      case 'dim':
      case 'const':
        return null;
      default:
        throw new NotDone(`the statement ${statement.k}`);
    }
  }

  #loop(loop: Extract<Statement, { k: 'for' | 'foreach' | 'do' }>, turn: Turn): Leaving {
    if (loop.k === 'for') return this.#for(loop, turn);
    return loop.k === 'foreach' ? this.#forEach(loop, turn) : this.#do(loop, turn);
  }

  /**
   * Start, end and step are worked out once, before the counter changes: with i at 5, For i = 1 To
   * i runs to 5.
   */
  #for({ v, from, to, step, body, line }: Extract<Statement, { k: 'for' }>, turn: Turn): Leaving {
    const counter: Expr = { k: 'name', name: v };
    const start = this.evalIn(from, turn);
    const end = toNum(this.evalIn(to, turn)).v;
    const by = step === undefined ? 1 : toNum(this.evalIn(step, turn)).v;
    this.assign(counter, start, false, turn);
    const slot = this.slot(turn, keyOf(v))!;
    if ((slot.kind === 'integer' || slot.kind === 'long') && !(Number.isInteger(end) && Number.isInteger(by))) {
      // VBA may round them to the counter's kind.
      throw new NotDone('a For that counts in whole numbers given a fraction is not run by this app yet');
    }
    // A step of 1 is added as an Integer, while 0.5 or 40000 is added as a Double.
    const added = num(by, Number.isInteger(by) && Math.abs(by) <= 32_767 ? 'Integer' : 'Double');
    for (;;) {
      const now = toNum(valueIn(slot));
      // Tested before each pass, so For i = 5 To 1 runs nothing, and 1 To 10 Step 4 runs at 1, 5
      // and 9 and leaves 13. A step of 0 counts as upward.
      if (by >= 0 ? now.v > end : now.v < end) return null;
      const leaving = this.body(body, turn);
      if (leaving === 'for') return null;
      if (leaving !== null) return leaving;
      // Charged to the For's own line, so even an empty body uses up steps.
      this.#tick(line);
      // Read again after the body, which may have changed the counter itself.
      const before = valueIn(slot);
      give(
        slot,
        calculate('+', { value: toNum(before), e: counter }, { value: added, e: counter }, turn.isVariant),
        false,
      );
    }
  }

  #forEach({ v, over, body, line }: Extract<Statement, { k: 'foreach' }>, turn: Turn): Leaving {
    const block = this.evalIn(over, turn);
    if (!isBlock(block)) throw new NotDone('For Each over other than a block of cells');
    const cell: Expr = { k: 'name', name: v };
    for (const one of block.cells()) {
      this.assign(cell, one, true, turn);
      const leaving = this.body(body, turn);
      if (leaving === 'for') return null;
      if (leaving !== null) return leaving;
      this.#tick(line);
    }
    // Only a loop that runs out gets here; Exit For leaves the variable on the cell it had
    // reached.
    this.assign(cell, NOTHING, true, turn);
    return null;
  }

  #do({ pre, post, body, line }: Extract<Statement, { k: 'do' }>, turn: Turn): Leaving {
    // A missing condition does not end the loop. Until ends it on true, While on false.
    const ends = (condition: Condition | undefined): boolean =>
      condition !== undefined && this.truth(condition.cond, turn) === condition.until;
    while (!ends(pre)) {
      const leaving = this.body(body, turn);
      if (leaving === 'do') return null;
      if (leaving !== null) return leaving;
      this.#tick(line);
      if (ends(post)) return null;
    }
    return null;
  }

  #matches(subject: { value: MacroValue; e: Expr }, test: Test, turn: Turn): boolean {
    const holds = (op: Comparison, e: Expr): boolean =>
      this.isSo(op, subject, { value: this.evalIn(e, turn), e }, turn);
    switch (test.op) {
      case 'to':
        // Both bounds count: 3 matches 1 To 5, but not 5 To 1, where 3 >= 5 already fails and the
        // second bound is not worked out.
        return holds('>=', test.a) && holds('<=', test.b);
      case 'is':
        return holds(test.cmp, test.e);
      default:
        return holds('=', test.e);
    }
  }
}
