/**
 * A project's modules read into trees: declarations, procedures and their statements.
 *
 * Reading never stops. What cannot be read is kept in its place with its line, its words and why, and a run that could
 * reach it is refused.
 */
import { Unreadable } from './expressions.ts';
import { StatementReader } from './statements.ts';
import { tokenize } from './tokens.ts';
import type { Constant, ModuleText, ModuleTree, Param, Proc, ProjectTree, Unread, Variable } from './tree.ts';

/**
 * Procedures are grouped under their names in lower case, as names match whatever their capitals.
 * A Sub Go in one module and a Sub go in another share the key 'go', listed in the order the
 * modules came.
 */
export function parseProject(modules: readonly ModuleText[]): ProjectTree {
  const read = modules.map(parseModule);
  const procs = read.flatMap(module => module.procs);
  return { procs: Map.groupBy(procs, ({ name }) => name.toLowerCase()), modules: read };
}

export const parseModule = (module: ModuleText): ModuleTree => new ModuleReader(module).read();

/**
 * A word that may open a declaration. One of these is taken before the declaration is read, so
 * Private x and Dim x end up in the same list.
 */
const SCOPES: ReadonlySet<string> = new Set(['dim', 'public', 'private', 'global']);
const KINDS: ReadonlyMap<string, Proc['kind']> = new Map([
  ['sub', 'Sub'],
  ['function', 'Function'],
  ['property', 'Property'],
]);
class ModuleReader extends StatementReader {
  readonly #module: ModuleText;
  readonly #vars: Variable[] = [];
  readonly #consts: Constant[] = [];
  readonly #procs: Proc[] = [];
  readonly #unknown: Unread[] = [];
  #explicit = false;

  constructor(module: ModuleText) {
    super(tokenize(module.code ?? ''));
    this.#module = module;
  }

  read(): ModuleTree {
    for (this.passBreaks(); !this.isAtEnd; this.passBreaks()) {
      // Noted before reading, as a failure comes after some words have been taken, and the kept
      // item has to begin at its first word.
      const from = this.at;
      const { line } = this.peek();
      try {
        this.#item(line);
      } catch (error) {
        // A thrown Unreadable is about the module's text and is kept as an unknown item. Anything
        // else is a fault of the program and goes on up.
        if (!(error instanceof Unreadable)) throw error;
        this.#passItem(from, line, error.message);
      }
    }
    return {
      name: this.#module.name,
      kind: this.#module.kind,
      vars: this.#vars,
      consts: this.#consts,
      procs: this.#procs,
      unknown: this.#unknown,
      explicit: this.#explicit,
    };
  }

  // ---- Declarations ---------------------------------------------------------------------------------------------------

  #item(line: number): void {
    // Asked first, because Private Sub begins with a scope word too and would otherwise be taken
    // for a declaration. The answer is the number of words before Sub, Function or Property, 0
    // included, hence the test against null.
    const before = this.beforeProcedure();
    if (before !== null) {
      this.#procedure(line, before);
      return;
    }
    if (this.takeId('option')) {
      this.#option(line);
      return;
    }
    const isScoped = SCOPES.has(this.word());
    if (isScoped) this.next();
    const word = this.word();
    if (word === 'const') {
      this.next();
      this.#constants(line);
    } else if (!isScoped) {
      // Without a scope word a Const is the one declaration read here; a bare Type or a stray
      // statement is refused by its own first word.
      this.fail(`${this.peek().v} is not run by this app yet`);
    } else if (word === 'declare') {
      this.fail('a Windows call (Declare)');
    } else if (word === 'type' || word === 'enum' || word === 'event') {
      this.fail(`${this.peek().v} is not run by this app yet`);
    } else {
      const vars = this.declList(line);
      // The line must end before its variables are kept, so a line that fails halfway adds none
      // and is kept whole as unknown.
      this.expectEnd();
      for (const variable of vars) this.#vars.push(variable);
    }
  }

  /** Keeps an item that cannot be read: its line, or its whole block. */
  #passItem(from: number, line: number, why: string): void {
    this.recover(from);
    // The block's word stands first, as in Type, or second, as in Private Type.
    const block = ['type', 'enum'].find(word => this.isId(word) || this.isId(word, 1));
    if (block !== undefined) {
      // Passes the fields up to End Type or End Enum, which would otherwise be read as items of
      // their own. Without such an end, the rest of the module goes with the block.
      while (!this.isAtEnd && !(this.isId('end') && this.isId(block, 1))) this.next();
    }
    this.restOfLine();
    this.#unknown.push({ line, words: this.lineWords(from, this.at), why });
  }

  /**
   * An option that is not run is noted as unknown without throwing, so the reading goes straight
   * on after its line. Option Private adds nothing to the tree.
   */
  #option(line: number): void {
    const word = this.expectId('Explicit, Private, Base or Compare').toLowerCase();
    if (word === 'explicit') this.#explicit = true;
    else if (word === 'base') {
      const base = this.peek();
      if (base.t !== 'num' || base.v !== 0) {
        this.#unknown.push({ line, words: 'Option Base 1', why: 'Option Base 1 is not run by this app yet' });
      }
    } else if (word === 'compare') {
      const how = this.expectId('Binary, Text or Database').toLowerCase();
      if (how !== 'binary') {
        const why = 'comparing words without minding capitals (Option Compare Text) is not run by this app yet';
        this.#unknown.push({ line, words: `Option Compare ${how}`, why });
      }
    }
    this.restOfLine();
  }

  #constants(line: number): void {
    const consts = this.constantList(line);
    this.expectEnd();
    for (const constant of consts) this.#consts.push(constant);
  }

  /**
   * The qualifiers have been counted but not taken, so they are read again here: Private Static
   * Sub gives 2, and both words go into the set.
   */
  #procedure(line: number, qualifiers: number): void {
    const words = new Set(Array.from({ length: qualifiers }, () => this.expectId('').toLowerCase()));
    const word = this.expectId('').toLowerCase();
    const kind = KINDS.get(word)!;
    // Passes Get, Let or Set, which stands between Property and the name.
    if (kind === 'Property') this.next();
    const name = this.expectId("the procedure's name");
    const params = this.takeOp('(') ? this.#params() : [];
    const returns = this.typeName();
    // The body runs up to the End with the same word as the heading, so End Function does not
    // close a Sub.
    const body = this.wholeBody(`end ${word}`);
    if (body === null) this.fail(`End ${kind} was expected`);
    // End and its word are two tokens; the line of the first is the procedure's last line.
    const last = this.next().line;
    this.next();
    this.#procs.push({
      module: this.#module.name,
      moduleKind: this.#module.kind,
      kind,
      name,
      private: words.has('private'),
      static: words.has('static'),
      params,
      returns,
      body,
      line,
      end: last,
    });
  }

  #params(): Param[] {
    const params: Param[] = [];
    if (this.takeOp(')')) return params;
    for (;;) {
      // The marks may come in whatever order. ByRef and no mark come out alike, with byval false.
      const marks = new Set<string>();
      while (['byval', 'byref', 'optional', 'paramarray'].includes(this.word()))
        marks.add(this.next().v.toString().toLowerCase());
      const name = this.expectId("a parameter's name");
      const isArray = this.takeOp('(');
      if (isArray && !this.takeOp(')')) this.fail('a ) was expected');
      const type = this.typeName();
      const def = this.takeOp('=') ? this.expr() : undefined;
      // A default value and isArray are left out altogether when the text has none, not set to
      // undefined.
      params.push({
        name,
        byval: marks.has('byval'),
        optional: marks.has('optional'),
        ...(def && { def }),
        type,
        paramArray: marks.has('paramarray'),
        ...(isArray && { isArray }),
      });
      if (this.takeOp(')')) return params;
      if (!this.takeOp(',')) this.fail('a , or ) was expected');
    }
  }
}
