/**
 * The check that every run begins with. It knows the workbook, and asks of each name what Excel would find under it: one
 * that nobody declared is a variable only where nothing of Excel's, of VBA's or of another module has it.
 */

import { BUILTINS } from './builtins.ts';
import { type Problem, Walk } from './check.ts';
import { globalKind } from './excel.ts';
import { isConstantName, isLibraryName } from './knownnames.ts';
import { MEMBERS_OF, type ObjectKind } from './members.ts';
import { keyOf, kindOf, localsOf, type ModuleNames, placesOf, type Scope, statementsIn } from './scope.ts';
import { OWN_WORDS } from './statements.ts';
import type {
  Arg,
  CallExpr,
  Constant,
  Expr,
  MemberExpr,
  ModuleTree,
  Proc,
  ProjectTree,
  Statement,
  Variable,
} from './tree.ts';
import type { MacroHost, VariableKind } from './types.ts';

/**
 * Goes through one procedure before it runs and gives back a Problem for what it must not or
 * cannot do, or null. Walk does the going, and StrictWalk overrides its steps: begins gathers the
 * procedure's names first, and the steps for names, statements and values then look them up. Since
 * say does not return, the first thing refused ends the check. Alongside names, it follows which
 * kind of object a value is, so that members can be held against MEMBERS_OF; a kind that cannot be
 * told passes and is left to the run.
 */
export const checkRun = (
  project: ProjectTree,
  scope: Scope,
  proc: Proc,
  host: Pick<MacroHost, 'sheets' | 'bookCodeName'>,
): Problem | null => new StrictWalk(project, scope, host).run(proc);

/** A statement that changes what other lines of its module mean. */
const CHANGES_MODULE = /^(?:# |def(?:bool|byte|int|lng|lnglng|lngptr|cur|sng|dbl|dec|date|str|obj|var) )/i;

/**
 * Bounds the recursion from name to #constant to expr and back to name: the 51st constant inside
 * one another is refused.
 */
const DEEPEST_CONSTANTS = 50;

/** What an object is, as far as the code says; "value" for no object, null where only a run can tell. */
type Kind = ObjectKind | 'value' | null;

class StrictWalk extends Walk {
  readonly #scope: Scope;
  readonly #host: Pick<MacroHost, 'sheets' | 'bookCodeName'>;
  /**
   * Set by begins, so no name can be looked up before that has run.
   */
  #module!: ModuleNames;
  #locals: ReadonlyMap<string, VariableKind> = new Map();
  /** Names that are variables because the procedure gives them a value, each as it is first written. */
  #given: ReadonlyMap<string, string> = new Map();
  /**
   * The kinds of the With objects around the statement, the innermost last; a member written
   * without an object is asked of that one.
   */
  #withs: Kind[] = [];
  /** The loops around the statement. */
  #loops: ('for' | 'do')[] = [];
  /**
   * Constants already gone through. Each is entered before its value is walked, so two that name
   * each other end here instead of going round for ever.
   */
  readonly #constants = new Set<Constant>();
  #deep = 0;

  constructor(project: ProjectTree, scope: Scope, host: Pick<MacroHost, 'sheets' | 'bookCodeName'>) {
    super(project);
    this.#scope = scope;
    this.#host = host;
  }

  protected override unread(module: ModuleTree): void {
    super.unread(module);
    for (const { line, words } of module.unknown) {
      // Such a line, DefInt A-Z for one, bears on names anywhere in the module, so it is refused
      // even if the procedure looks harmless. The line is set first because place is read for the
      // message.
      if (!CHANGES_MODULE.test(words)) continue;
      this.line = line;
      this.say(`${this.place} changes what the code of its module means, which this app does not run yet.`);
    }
  }

  protected override begins(proc: Proc): void {
    this.#module = this.#scope.module(proc.module);
    this.#withs = [];
    this.#loops = [];
    if (proc.kind === 'Function' && kindOf(proc.returns, proc.name) === null) {
      this.say(
        `${proc.name} answers a value of the kind ${proc.returns} (${this.place}), which this app does not run yet.`,
      );
    }
    // Two procedures of one name in the module are handed on even if nothing in the body calls
    // them.
    const own = this.#module.procs.get(keyOf(proc.name)) ?? [];
    if (own.length > 1) this.procedures(proc.name, own);
    const { vars, lasting, consts } = localsOf(proc);
    const locals = new Map<string, VariableKind>();
    const declared = [...proc.params, ...vars, ...lasting, ...consts].map(one => ({
      name: one.name,
      type: one.type ?? 'variant',
    }));
    // Inside a function its own name holds the result, so it counts as a local. A Dim of the same
    // name is then found as declared twice.
    if (proc.kind === 'Function') declared.push({ name: proc.name, type: proc.returns });
    for (const { name, type } of declared) {
      const key = keyOf(name);
      if (locals.has(key)) this.say(`${proc.name} declares ${name} twice (${this.place}), which VBA refuses to run.`);
      // A kind that kindOf gives null for is kept as variant, so that the name is still found as a
      // local.
      locals.set(key, kindOf(type, name) ?? 'variant');
    }
    this.#locals = locals;
    this.#given = this.#givenBy(proc);
  }

  /** The names that a procedure gives a value: assigned, counted with, or handed to a procedure that may fill them. */
  #givenBy(proc: Proc): ReadonlyMap<string, string> {
    const given = new Map<string, string>();
    // The first spelling is kept, since name later compares its $ with that of other uses.
    const add = (name: string): void => {
      if (!given.has(keyOf(name))) given.set(keyOf(name), name);
    };
    const handed = (fn: Expr, args: readonly Arg[]): void => {
      const called = fn.k === 'name' ? this.#scope.procsOf(proc.module, keyOf(fn.name))[0] : undefined;
      if (called === undefined) return;
      for (const [at, { e, name }] of args.entries()) {
        // An argument finds its parameter by place, or by name if it has one; a name that fits
        // none gives -1 and so no parameter. With Sub Fill(n) taking n ByRef, Fill x gives x a
        // value, but Fill (x) does not, as a value in parentheses is no plain name.
        const param = called.params[name === undefined ? at : (placesOf(called).get(keyOf(name)) ?? -1)];
        if (e?.k === 'name' && param?.byval === false && !isConstantName(keyOf(e.name))) add(e.name);
      }
    };
    const within = (e: Expr | undefined): void => {
      if (e === undefined) return;
      if (e.k === 'call') {
        handed(e.fn, e.args);
        within(e.fn);
        for (const arg of e.args) within(arg.e);
      } else if (e.k === 'bin') {
        within(e.a);
        within(e.b);
      } else if (e.k === 'paren' || e.k === 'un') within(e.e);
      else if (e.k === 'member') within(e.of);
    };
    // The whole body is read before the walk starts, so a variable counts as given a value even on
    // a line above its first assignment: y = x passes if x = 1 comes later.
    for (const s of statementsIn(proc.body)) {
      if (s.k === 'assign' && s.target.k === 'name') add(s.target.name);
      else if (s.k === 'for' || s.k === 'foreach') add(s.v);
      else if (s.k === 'call' && s.args) handed(s.target, s.args);
      for (const e of valuesOf(s)) within(e);
    }
    return given;
  }

  // ---- Names ----------------------------------------------------------------------------------------------------------

  protected override name(name: string, isCalled: boolean): void {
    // The order below is the order of precedence, and each find returns: locals, the module's
    // variables, its constants, procedures, VBA's functions, then Excel's names. A local called
    // Range is therefore not taken for Excel's. Moving a step changes which declaration wins.
    const key = keyOf(name);
    const local = this.#locals.get(key);
    if (local !== undefined) {
      if (name.endsWith('$') && local !== 'string') this.#wrongSign(name);
      return;
    }
    const variable = this.#module.vars.get(key);
    if (variable !== undefined) {
      this.#moduleVariable(name, variable);
      return;
    }
    const constant = this.#module.consts.get(key);
    if (constant !== undefined) {
      this.#constant(constant);
      return;
    }
    const procs = this.#scope.procsOf(this.proc.module, key);
    if (procs.length > 0) {
      this.procedures(name, procs);
      return;
    }
    const word = name.toLowerCase();
    if (BUILTINS.has(word)) return;
    this.notRun(name, key);
    const global = globalKind(name);
    if (global !== null) {
      if (global === 'member') this.#home(name);
      return;
    }
    this.declared(name, key);
    // One of these words may still be a variable if the procedure gives it a value.
    const own = OWN_WORDS.get(key);
    if (own !== undefined && !this.#given.has(key)) {
      this.say(`${this.place} uses ${name}, which this app does not run yet: ${own}.`);
    }
    const module = this.#elsewhere.get(key);
    if (module !== undefined) {
      this.say(`${this.place} uses ${name} of the module ${module}, which this app does not run yet.`);
    }
    // A name that is called, or that a library has, cannot pass as an undeclared variable, even if
    // it is assigned somewhere.
    if (isCalled || isLibraryName(key)) this.unknownName(name);
    this.explicit(name);
    const first = this.#given.get(key);
    // Undeclared variables are accepted only in standard modules and only when given a value. As
    // unknownName does not return, first is known to be set below.
    if (first === undefined || this.#module.tree.kind !== 'standard' || this.unreadNames.has(key))
      this.unknownName(name);
    if (first.endsWith('$') !== name.endsWith('$')) this.#wrongSign(name);
  }

  /** A sheet is known by its code name, be there a module of it or not. */
  protected override mayBeKnown(name: string): boolean {
    // The book or a sheet may have no code name; that matches nothing.
    const codeNames = [this.#host.bookCodeName(), ...this.#host.sheets().map(({ codeName }) => codeName)];
    return super.mayBeKnown(name) || codeNames.some(codeName => codeName?.toLowerCase() === name.toLowerCase());
  }

  #wrongSign(name: string): never {
    return this.say(
      `${this.place} writes ${name} with and without a sign for its kind, which this app does not run yet.`,
    );
  }

  #moduleVariable(name: string, { type, isArray, name: declared }: Variable): void {
    const kind = kindOf(type, declared);
    if (isArray) this.say(`${this.place} uses ${name}, a list of values (an array), which this app does not run yet.`);
    if (kind === null)
      this.say(`${this.place} uses ${name}, a value of the kind ${type}, which this app does not run yet.`);
    if (name.endsWith('$') && kind !== 'string') this.#wrongSign(name);
  }

  #constant(constant: Constant): void {
    if (this.#constants.has(constant)) return;
    this.#constants.add(constant);
    const { line } = this;
    // Counted before the line is moved, so this message names the place that uses the constant,
    // while those below name its declaration.
    if (++this.#deep > DEEPEST_CONSTANTS) {
      this.say(`${this.place} uses constants that name each other deeper than this app follows.`);
    }
    this.line = constant.line;
    const { type } = constant;
    if (type !== undefined && kindOf(type, '') === null) {
      this.say(`${this.place} makes a value of the kind ${type}, which this app does not run yet.`);
    }
    this.expr(constant.e);
    this.#deep--;
    // Put back, or later messages about the using statement would point at the constant.
    this.line = line;
  }

  /** Range and the like in a sheet's own module mean that sheet, which has to be known. */
  #home(name: string): void {
    const { kind, name: module } = this.#module.tree;
    if (kind === 'standard' || !['range', 'cells', 'rows', 'columns'].includes(name.toLowerCase())) return;
    if (module === this.#host.bookCodeName() || this.#host.sheets().some(({ codeName }) => codeName === module)) return;
    this.say(`${this.place} uses ${name} in a module whose sheet is not known, which this app does not run yet.`);
  }

  #declared: ReadonlyMap<string, string> | null = null;

  /** The variables and constants of all modules, each with its module. */
  get #elsewhere(): ReadonlyMap<string, string> {
    // Built at the first undeclared name and then kept. If several modules declare a name, the
    // last of them is the one told.
    return (this.#declared ??= new Map(
      this.project.modules.flatMap(({ name: module, vars, consts }) =>
        [...vars, ...consts].map(({ name }) => [keyOf(name), module] as const),
      ),
    ));
  }

  // ---- Statements and values ------------------------------------------------------------------------------------------

  protected override statement(s: Statement): void {
    switch (s.k) {
      case 'nop':
        for (const e of s.values ?? []) this.expr(e);
        break;
      case 'exit': {
        // Any loop around will do, not just the nearest: in a Do inside a For, the stack is for,
        // do, and Exit For passes. Outside loops, Exit Sub fits only a Sub and Exit Function only
        // a Function.
        const isAround =
          s.what === 'for' || s.what === 'do' ? this.#loops.includes(s.what) : s.what === this.proc.kind.toLowerCase();
        if (!isAround) this.say(`${this.place} leaves what is not around it (Exit), which VBA refuses to run.`);
        break;
      }
      case 'for':
      case 'foreach':
      case 'do':
        if (s.k === 'foreach') {
          const kind = this.#kindOf(s.over);
          // Null passes, as only the run can tell. Otherwise the value is walked first, so that a
          // problem inside it is told before this general one.
          if (kind !== null && kind !== 'cells') {
            this.expr(s.over);
            this.say(`${this.place} goes through other than cells with For Each, which this app does not run yet.`);
          }
        }
        // For Each is entered as for, because Exit For leaves both. The entry has to be there
        // before the body is walked and gone after it.
        this.#loops.push(s.k === 'do' ? 'do' : 'for');
        super.statement(s);
        this.#loops.pop();
        break;
      case 'with':
        // The object is checked, and its kind found, before the push: a leading dot in it still
        // means the outer With.
        this.expr(s.obj);
        this.#withs.push(this.#kindOf(s.obj));
        this.body(s.body);
        this.#withs.pop();
        break;
      default:
        super.statement(s);
    }
  }

  protected override target(e: Expr): void {
    if (e.k !== 'member') {
      this.expr(e);
      return;
    }
    // Walk's own member is called, not the override here, which would ask that the member can be
    // read. A member that is set is held against sets instead.
    super.member(e);
    const kind = this.#objectOf(e);
    if (kind === null || kind === 'value') return;
    const { words, sets } = MEMBERS_OF[kind];
    if (sets.has(e.name.toLowerCase())) return;
    this.say(`${this.place} sets .${e.name} of ${words}, which this app does not run yet.`);
  }

  protected override called(e: Expr): void {
    if (e.k !== 'call' && e.k !== 'name' && e.k !== 'member') {
      this.say(`${this.place} begins with a value, which VBA refuses to read.`);
    }
    if (e.k !== 'call' || e.fn.k !== 'name') {
      this.expr(e);
      return;
    }
    // Goes past call, which refuses a Sub used as a value; as a statement, calling a Sub is right.
    // The true keeps the name from passing as a variable.
    this.name(e.fn.name, true);
    this.args(e.args);
  }

  protected override expr(e: Expr): void {
    if (e.k === 'num') {
      // The bounds lie one past the largest positive value, so that 32768 passes for the sake of
      // -32768, while 32769 as an Integer does not. A Double such as 1E400 has become infinite and
      // fails.
      const isHeld =
        e.vt === 'Double'
          ? Number.isFinite(e.v)
          : Number.isInteger(e.v) && Math.abs(e.v) <= (e.vt === 'Integer' ? 32_768 : 2_147_483_648);
      if (!isHeld) this.say(`${this.place} has a number that its kind cannot hold, which VBA refuses to run.`);
    }
    super.expr(e);
  }

  protected override member(e: MemberExpr): void {
    super.member(e);
    const kind = this.#objectOf(e);
    if (kind === null || kind === 'value' || MEMBERS_OF[kind].reads.has(e.name.toLowerCase())) return;
    this.say(`${this.place} uses .${e.name} of ${MEMBERS_OF[kind].words}, which this app does not run yet.`);
  }

  protected override call(e: CallExpr): void {
    super.call(e);
    const { fn, args } = e;
    // A local hides a procedure of the same name, as it does in name.
    const procs =
      fn.k === 'name' && !this.#locals.has(keyOf(fn.name)) ? this.#scope.procsOf(this.proc.module, keyOf(fn.name)) : [];
    if (procs[0]?.kind === 'Sub') {
      this.say(`${this.place} uses ${procs[0].name} as a value, though it is a Sub, which VBA refuses to run.`);
    }
    if (
      fn.k === 'name' &&
      keyOf(fn.name) === 'len' &&
      args.some(({ e: value }) => value && this.#isTypedNumber(value))
    ) {
      this.say(`${this.place} asks for the Len of a number, which this app does not run yet.`);
    }
  }

  /** Whether a value is a number by its declaration: Len then tells how many bytes it takes. */
  #isTypedNumber(e: Expr): boolean {
    switch (e.k) {
      case 'num':
      case 'bool':
        return true;
      case 'paren':
      case 'un':
        return this.#isTypedNumber(e.e);
      case 'bin':
        // Joining with & makes text even of two numbers, so Len(n & 1) passes where Len(n + 1) is
        // refused for a Long n.
        return e.op !== '&' && this.#isTypedNumber(e.a) && this.#isTypedNumber(e.b);
      case 'name': {
        const kind = this.#variableKind(keyOf(e.name));
        return kind === 'integer' || kind === 'long' || kind === 'double' || kind === 'boolean';
      }
      default:
        return false;
    }
  }

  #variableKind(key: string): VariableKind | null {
    const local = this.#locals.get(key);
    if (local !== undefined) return local;
    const variable = this.#module.vars.get(key);
    return variable === undefined ? null : kindOf(variable.type, variable.name);
  }

  /** The kind of object that a member is asked of. */
  #objectOf({ of }: MemberExpr): Kind {
    return of === undefined ? (this.#withs.at(-1) ?? null) : this.#kindOf(of);
  }

  #kindOf(e: Expr): Kind {
    switch (e.k) {
      case 'name':
        return this.#kindOfName(e.name);
      case 'paren':
        return this.#kindOf(e.e);
      case 'member': {
        const kind = this.#objectOf(e);
        return kind === null || kind === 'value' ? null : (MEMBERS_OF[kind].reads.get(e.name.toLowerCase()) ?? null);
      }
      case 'call': {
        const kind = this.#kindOf(e.fn);
        // Without arguments a call is still the same object; with them it picks an item, whose
        // kind may be another, or unknown.
        if (kind === null || kind === 'value' || e.args.length === 0) return kind;
        return MEMBERS_OF[kind].item ?? null;
      }
      default:
        return null;
    }
  }

  #kindOfName(name: string): Kind {
    const key = keyOf(name);
    const declared = this.#variableKind(key);
    const procs = declared === null ? this.#scope.procsOf(this.proc.module, key) : [];
    // A function's result is judged by its declared kind. Of the declared kinds only range and
    // worksheet say which members there are; the others, variant among them, give null.
    const kind = declared ?? (procs[0] ? kindOf(procs[0].returns, procs[0].name) : null);
    if (kind !== null) return kind === 'range' ? 'cells' : kind === 'worksheet' ? 'sheet' : null;
    // A name that is given a value may hold anything, so it must not be read as Excel's object of
    // that name.
    if (this.#given.has(key)) return null;
    const global = globalKind(name);
    if (global === 'application') return 'application';
    return global === 'member' ? (MEMBERS_OF.application.reads.get(name.toLowerCase()) ?? null) : null;
  }
}

/** The values that a statement holds itself, without those of the statements inside it. */
function valuesOf(s: Statement): readonly (Expr | undefined)[] {
  switch (s.k) {
    case 'assign':
      // The target is included because calls can stand inside it, as in Cells(Fill(x), 1) = 2.
      // Parts left out come as undefined, which the caller skips.
      return [s.target, s.e];
    case 'call':
      return [s.target, ...(s.args ?? []).map(({ e }) => e)];
    case 'if':
      return s.branches.map(({ cond }) => cond);
    case 'for':
      return [s.from, s.to, s.step];
    case 'foreach':
      return [s.over];
    case 'do':
      return [s.pre?.cond, s.post?.cond];
    case 'select':
      return [
        s.subject,
        ...s.cases.flatMap(({ tests }) => tests.flatMap(test => (test.op === 'to' ? [test.a, test.b] : [test.e]))),
      ];
    case 'with':
      return [s.obj];
    default:
      return [];
  }
}
