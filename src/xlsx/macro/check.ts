/**
 * Looks at everything a macro could reach before it runs, and says the first thing that is not run here as Excel runs it.
 *
 * `check` goes by the lists of what is run at all. `checkRun`, which every run begins with, also knows the workbook and
 * asks of each name what Excel would find under it: a name that nobody declared is a variable only where nothing else of
 * Excel's, of VBA's or of another module has it.
 */
import { BUILTINS } from './builtins.ts';
import { globalKind } from './excel.ts';
import { isConstantName, NOT_RUN } from './knownnames.ts';
import { MEMBERS } from './members.ts';
import { kindOf, localsOf } from './scope.ts';
import type { Arg, Body, CallExpr, Expr, MemberExpr, ModuleTree, Proc, ProjectTree, Statement } from './tree.ts';
import type { MacroPlace } from './types.ts';
import { notRun } from './values.ts';

export type Problem = { readonly why: string; readonly place: MacroPlace };

/** The first reason not to run a procedure, or null. */
export const check = (project: ProjectTree, proc: Proc): string | null => new Walk(project).run(proc)?.why ?? null;

/** Lines whose words are none of the module's own names, but for those of system functions, which are looked for first. */
const DECLARES_NO_NAME = /^(?:(?:Public|Private) )?(?:Type|Declare) /i;

/** As the constants of other libraries begin that projects use: forms, Word, Outlook, databases. */
const LIBRARY_CONSTANT = /^(?:fm|wd|ol|pp|ad|db|ac)[A-Z]/;

/** Thrown with the first reason found. */
class Found extends Error {
  readonly problem: Problem;

  constructor(why: string, place: MacroPlace) {
    super(why);
    this.problem = { why, place };
  }
}

const placeWords = ({ module, line }: MacroPlace): string => `line ${line} of ${module}`;

export class Walk {
  protected readonly project: ProjectTree;
  protected proc!: Proc;
  protected line = 0;
  /** The names that the procedure knows, in lower case; made when first asked for. */
  #known: ReadonlySet<string> | null = null;
  readonly #waiting: Proc[] = [];
  readonly #met = new Set<Proc>();

  readonly #modules: ReadonlyMap<string, ModuleTree>;
  /** Modules whose own lines were looked at. */
  readonly #looked = new Set<ModuleTree>();

  constructor(project: ProjectTree) {
    this.project = project;
    this.#modules = new Map(project.modules.map(module => [module.name, module]));
  }

  protected get module(): ModuleTree {
    return this.#modules.get(this.proc.module)!;
  }

  run(first: Proc): Problem | null {
    this.reach(first);
    try {
      for (let proc = this.#waiting.pop(); proc !== undefined; proc = this.#waiting.pop()) {
        if (this.#met.has(proc)) continue;
        this.#met.add(proc);
        this.#procedure(proc);
      }
      return null;
    } catch (found) {
      if (found instanceof Found) return found.problem;
      throw found;
    }
  }

  protected reach(proc: Proc): void {
    if (!this.#met.has(proc)) this.#waiting.push(proc);
  }

  protected get place(): string {
    return placeWords(this.#at);
  }

  get #at(): MacroPlace {
    return { module: this.proc.module, line: this.line };
  }

  protected say(why: string): never {
    throw new Found(why, this.#at);
  }

  #procedure(proc: Proc): void {
    this.proc = proc;
    this.line = proc.line;
    if (!this.#looked.has(this.module)) this.unread(this.module);
    this.#looked.add(this.module);
    this.line = proc.line;
    if (proc.kind === 'Property') {
      this.say(`${proc.name} is a Property procedure, which this app does not run yet (${this.place}).`);
    }
    for (const { type, isArray, paramArray } of proc.params) {
      if (paramArray || isArray) {
        this.say(`${proc.name} takes a list of values (${this.place}), which this app does not run yet.`);
      }
      if (kindOf(type, '') === null) {
        this.say(`${proc.name} takes a value of the kind ${type} (${this.place}), which this app does not run yet.`);
      }
    }
    this.#known = null;
    this.begins(proc);
    this.body(proc.body);
    this.line = proc.line;
    for (const { def } of proc.params) if (def) this.expr(def);
  }

  /** Lines outside its procedures that change what a module means. */
  protected unread({ unknown }: ModuleTree): void {
    for (const { line, words, why } of unknown) {
      const [, end] = /^(End \w+) was expected$/.exec(why) ?? [];
      if (end === undefined && !words.startsWith('Option ')) continue;
      this.line = line;
      if (end === undefined) this.say(`${why}: ${this.place}.`);
      this.say(`${this.place} begins what has no ${end}, so VBA refuses to run anything of ${this.module.name}.`);
    }
  }

  #knownNames(): ReadonlySet<string> {
    const { vars, lasting, consts } = localsOf(this.proc);
    const { module, proc } = this;
    const names = [proc, ...proc.params, ...vars, ...lasting, ...consts, ...module.vars, ...module.consts];
    return new Set(names.map(({ name }) => name.toLowerCase()));
  }

  /** What more is asked of a procedure before its statements. */
  protected begins(_proc: Proc): void {}

  // ---- Statements -----------------------------------------------------------------------------------------------------

  protected body(body: Body): void {
    for (const statement of body) {
      this.line = statement.line;
      this.statement(statement);
    }
  }

  protected statement(s: Statement): void {
    switch (s.k) {
      case 'unknown':
        this.say(`${this.place} (${s.words.slice(0, 60)}) is not run by this app yet: ${notRun(s.why)}.`);
        break;
      case 'dim':
        for (const { type, isArray } of s.vars) {
          if (isArray) this.say(`${this.place} makes a list of values (an array), which this app does not run yet.`);
          if (kindOf(type, '') === null) {
            this.say(`${this.place} makes a value of the kind ${type}, which this app does not run yet.`);
          }
        }
        break;
      case 'const':
        for (const { e } of [s, ...(s.more ?? [])]) this.expr(e);
        break;
      case 'assign':
        this.target(s.target);
        this.expr(s.e);
        break;
      case 'call':
        this.called(s.target);
        this.args(s.args ?? []);
        break;
      case 'if':
        for (const { cond, body } of s.branches) {
          this.expr(cond);
          this.body(body);
        }
        this.body(s.else ?? []);
        break;
      case 'for':
        this.name(s.v, false);
        for (const e of [s.from, s.to, s.step]) if (e) this.expr(e);
        this.body(s.body);
        break;
      case 'foreach':
        this.name(s.v, false);
        this.expr(s.over);
        this.body(s.body);
        break;
      case 'do':
        for (const condition of [s.pre, s.post]) if (condition) this.expr(condition.cond);
        this.body(s.body);
        break;
      case 'select':
        this.expr(s.subject);
        for (const { tests, body } of s.cases) {
          for (const test of tests) {
            if (test.op === 'to') this.expr(test.a);
            this.expr(test.op === 'to' ? test.b : test.e);
          }
          this.body(body);
        }
        this.body(s.else ?? []);
        break;
      case 'with':
        this.expr(s.obj);
        this.body(s.body);
        break;
      default:
    }
  }

  /** What is given a value. */
  protected target(e: Expr): void {
    this.expr(e);
  }

  /** What a statement calls. */
  protected called(e: Expr): void {
    this.expr(e);
  }

  // ---- Values ---------------------------------------------------------------------------------------------------------

  protected expr(e: Expr): void {
    switch (e.k) {
      case 'name':
        this.name(e.name, false);
        break;
      case 'member':
        this.member(e);
        break;
      case 'call':
        this.call(e);
        break;
      case 'paren':
      case 'un':
        this.expr(e.e);
        break;
      case 'bin':
        if (e.op === 'like' || e.op === 'is') {
          const op = e.op === 'like' ? 'Like' : 'Is';
          this.say(`${this.place} compares with ${op}, which this app does not run yet.`);
        }
        this.expr(e.a);
        this.expr(e.b);
        break;
      case 'null':
        this.say(`${this.place} uses Null, which this app does not run yet.`);
        break;
      default:
    }
  }

  protected member({ of, name }: MemberExpr): void {
    if (!MEMBERS.has(name.toLowerCase())) this.say(`${this.place} uses .${name}, which this app does not run yet.`);
    if (of) this.expr(of);
  }

  protected call({ fn, args }: CallExpr): void {
    if (fn.k === 'name') this.name(fn.name, true);
    else this.expr(fn);
    this.args(args);
  }

  protected args(args: readonly Arg[]): void {
    for (const { e } of args) if (e) this.expr(e);
  }

  protected name(name: string, isCalled: boolean): void {
    const word = name.toLowerCase();
    this.#known ??= this.#knownNames();
    if (this.#known.has(word)) return;
    const procs = this.project.procs.get(word) ?? [];
    if (procs.length > 0) {
      this.procedures(name, procs);
      return;
    }
    if (BUILTINS.has(word)) return;
    this.notRun(name, word);
    if (globalKind(name) !== null) return;
    this.declared(name, word);
    if (isCalled) this.unknownName(name);
    this.explicit(name);
  }

  /** Refuses a name that nobody declared where the module wants every name declared. */
  protected explicit(name: string): void {
    if (!this.module.explicit) return;
    if (this.mayBeKnown(name)) this.unknownName(name);
    this.say(
      `${this.place} uses ${name}, which is not declared — the module says Option Explicit, so VBA refuses to run it.`,
    );
  }

  #unreadWords: ReadonlySet<string> | null = null;

  /** Words of all lines that no module could read: they may declare any of them. */
  protected get unreadNames(): ReadonlySet<string> {
    return (this.#unreadWords ??= new Set(
      this.project.modules
        .flatMap(({ unknown }) => unknown.filter(({ words }) => !DECLARES_NO_NAME.test(words)))
        .flatMap(({ words }) => words.toLowerCase().split(/[^\p{L}\p{N}_]+/u)),
    ));
  }

  /**
   * Whether VBA may know a name that no line declares: a constant of a library, a module, what a line declares that is not
   * read here, or what belongs to the sheet or form whose module this is.
   */
  protected mayBeKnown(name: string): boolean {
    const key = name.toLowerCase().replace(/\$$/, '');
    return (
      this.module.kind !== 'standard' ||
      LIBRARY_CONSTANT.test(name) ||
      isConstantName(key) ||
      this.unreadNames.has(key) ||
      this.project.modules.some(module => module.name.toLowerCase() === key)
    );
  }

  protected procedures(name: string, procs: readonly Proc[]): void {
    if (procs.length > 1) {
      this.say(`${name} is the name of more than one procedure (${this.place}), which VBA refuses to run.`);
    }
    this.reach(procs[0]!);
  }

  protected notRun(name: string, word: string): void {
    const reason = NOT_RUN.get(word);
    if (reason !== undefined) this.say(`${this.place} uses ${name}, which this app does not run yet: ${reason}.`);
  }

  #windowsCalls: ReadonlySet<string> | null = null;

  /** Refuses a function of the system's that some module declares. */
  protected declared(name: string, word: string): void {
    this.#windowsCalls ??= new Set(
      this.project.modules
        .flatMap(({ unknown }) => unknown.filter(({ why }) => why === 'a Windows call (Declare)'))
        .flatMap(({ words }) => words.toLowerCase().split(/[^\p{L}\p{N}_]+/u)),
    );
    if (!this.#windowsCalls.has(word)) return;
    this.say(
      `${this.place} uses ${name}, a Windows call (Declare): it reaches outside the workbook, so this app does not run it.`,
    );
  }

  protected unknownName(name: string): never {
    return this.say(`${this.place} uses ${name}, which this app does not know or run yet.`);
  }
}
