/**
 * The reading of statements. A block that cannot be read whole is kept by its first line, with what was read inside it
 * after that: no line is read twice, whatever stands in the code.
 */
import { Cursor, Unreadable } from './expressions.ts';
import type { Arg, Body, Comparison, Condition, Constant, ExitOf, Expr, Statement, Test, Variable } from './tree.ts';

/** Words of VBA's own at the head of a statement, and why they are not run. */
export const OWN_WORDS: ReadonlyMap<string, string> = new Map([
  ['on', 'catching errors as it runs (On Error) is not run by this app yet'],
  ['goto', 'jumping to a line (GoTo) is not run by this app yet'],
  ['gosub', 'jumping to a line (GoSub) is not run by this app yet'],
  ['resume', 'going on after an error (Resume) is not run by this app yet'],
  ['return', 'Return is not run by this app yet'],
  ['stop', 'Stop pauses the macro in the VBA editor, which this app does not have'],
  ['open', 'it opens a file on the computer'],
  ['close', 'it closes a file on the computer'],
  ['print', 'it writes to a file on the computer'],
  ['put', 'it writes to a file on the computer'],
  ['get', 'it reads a file on the computer'],
  ['input', 'it reads a file on the computer'],
  ['line', 'it reads a file on the computer'],
  ['name', 'it renames a file on the computer'],
  ['randomize', 'its numbers come by chance'],
  ['load', 'forms are not run by this app yet'],
  ['unload', 'forms are not run by this app yet'],
  ['raiseevent', 'events are not run by this app yet'],
  ['mid$', 'changing part of words in place (the Mid statement) is not run by this app yet'],
  ['mid', 'changing part of words in place (the Mid statement) is not run by this app yet'],
  ['lset', 'LSet is not run by this app yet'],
  ['rset', 'RSet is not run by this app yet'],
  ['error', 'raising an error on purpose (Error) is not run by this app yet'],
]);

const EXITS: ReadonlySet<string> = new Set(['sub', 'function', 'for', 'do', 'property']);
const COMPARISONS: ReadonlySet<string> = new Set(['=', '<>', '<', '>', '<=', '>=']);

/** What may stand before a procedure's kind, and after Property. */
const QUALIFIERS: ReadonlySet<string> = new Set(['public', 'private', 'friend', 'global', 'static']);
const WAYS: ReadonlySet<string> = new Set(['get', 'let', 'set']);

/** Blocks within each other. */
const DEEPEST_BLOCK = 60;

/**
 * Statements as they are read: each with the place of its first token, or those that a block held which could not be read
 * whole. They are made one list when a block around them is whole, so that none is copied again for each block that is not.
 */
type Placed =
  | { readonly from: number; readonly statement: Statement }
  | { readonly after: number; readonly lists: readonly Placed[][] };

/** What is read of a list that stands after a place. */
function flat(list: readonly Placed[], after = -1, into: Statement[] = []): Statement[] {
  for (const one of list) {
    if ('lists' in one) for (const inner of one.lists) flat(inner, Math.max(after, one.after), into);
    else if (one.from > after) into.push(one.statement);
  }
  return into;
}

export class StatementReader extends Cursor {
  /** How many of the lists being read end at each of the words that can end one. */
  readonly #ends = new Map<string, number>();
  #depth = 0;
  /** The lists read inside the blocks being read, kept should one of them fail. */
  readonly #inside: Placed[][][] = [];
  /** Ifs on one line within each other. */
  #short = 0;
  /** Loops that a Next already read closes too. */
  #closing = 0;
  /** Where the line number stands that was met last. */
  #number = -1;

  protected passBreaks(): void {
    while (!this.isAtEnd && this.ends()) this.next();
  }

  protected expectEnd(): void {
    const { t, v } = this.peek();
    if (!this.ends()) this.fail(t === 'bad' ? String(v) : 'the end of the statement was expected');
  }

  // ---- Blocks ---------------------------------------------------------------------------------------------------------

  /** The words here that can end a list: "next", "end if"; '' for others. */
  #endHere(): string {
    const word = this.word();
    if (word === 'end') return `end ${this.word(1)}`;
    return word === 'endif' ? 'end if' : ENDS.has(word) ? word : '';
  }

  /** A procedure's body; null when the code ends before it does. */
  protected wholeBody(end: string): Body | null {
    const list: Placed[] = [];
    return this.#statements([end], list) === null ? null : flat(list);
  }

  /** Reads a list. Answers which of its ends it came to; null for the code's end, or that of a list around it. */
  #statements(ends: readonly string[], list: Placed[]): string | null {
    if (this.#depth > DEEPEST_BLOCK) this.fail('blocks this deep are not run by this app');
    this.#inside.at(-1)?.push(list);
    this.#depth++;
    for (const end of ends) this.#ends.set(end, (this.#ends.get(end) ?? 0) + 1);
    const found = this.#listTo(ends, list);
    for (const end of ends) this.#ends.set(end, this.#ends.get(end)! - 1);
    this.#depth--;
    return found;
  }

  #listTo(ends: readonly string[], list: Placed[]): string | null {
    for (;;) {
      this.#passToStatement();
      if (this.isAtEnd || this.beforeProcedure() !== null) return null;
      if (this.#closing > 0) {
        if (ends.includes('next')) return 'next';
        if (this.#ends.get('next')) return null;
        this.#closing = 0;
      }
      const end = this.#endHere();
      if (end !== '' && ends.includes(end)) return end;
      if (end !== '' && this.#ends.get(end)) return null;
      this.#statement(list);
    }
  }

  /** A line's number is passed too: the end of a block may have one. */
  #passToStatement(): void {
    this.passBreaks();
    if (this.peek().t !== 'num' || this.tokens[this.at - 1]?.t !== 'nl') return;
    this.#number = this.at;
    this.next();
    this.takeOp(':');
  }

  #isNumbered(line: number): boolean {
    return this.tokens[this.#number]?.line === line;
  }

  /** How many words stand before the Sub, Function or Property that begins here; null where none does. */
  protected beforeProcedure(): number | null {
    let ahead = 0;
    while (QUALIFIERS.has(this.word(ahead))) ahead++;
    const word = this.word(ahead);
    const begins = word === 'sub' || word === 'function' || (word === 'property' && WAYS.has(this.word(ahead + 1)));
    return begins ? ahead : null;
  }

  #statement(list: Placed[]): void {
    const from = this.at;
    const { line } = this.peek();
    const lists: Placed[][] = [];
    this.#short = 0;
    this.#inside.push(lists);
    try {
      list.push({ from, statement: this.#block(line) });
    } catch (error) {
      if (!(error instanceof Unreadable)) throw error;
      const reached = this.at;
      this.recover(from);
      this.restOfLine();
      const after = this.at;
      const words = this.lineWords(this.#isNumbered(line) ? this.#number : from, after);
      list.push({ from, statement: { k: 'unknown', line, words, why: error.message } });
      // What follows the first line was read already, up to where the block failed.
      if (reached > after) {
        this.recover(reached);
        if (!(error instanceof Unclosed)) this.restOfLine();
        list.push({ after, lists });
      }
    }
    this.#inside.pop();
  }

  /** Reads a block's list, which has to come to an end of its own. */
  #body(ends: readonly string[], expected: string): { readonly list: Placed[]; readonly end: string } {
    const list: Placed[] = [];
    const end = this.#statements(ends, list);
    if (end === null) throw new Unclosed(expected);
    return { list, end };
  }

  #block(line: number): Statement {
    if (this.#isNumbered(line)) this.fail('it has a line number');
    switch (this.word()) {
      case 'if':
        return this.#if(line);
      case 'for':
        return this.isId('each', 1) ? this.#forEach(line) : this.#for(line);
      case 'do':
        return this.#do(line);
      case 'while': {
        this.next();
        const pre = { until: false, cond: this.expr() };
        const { list } = this.#body(['wend'], 'Wend was expected');
        this.next();
        return { k: 'do', line, pre, body: flat(list) };
      }
      case 'select':
        if (this.isId('case', 1)) return this.#select(line);
        break;
      case 'with': {
        this.next();
        const obj = this.expr();
        const { list } = this.#body(['end with'], 'End With was expected');
        this.#takeEnd();
        return { k: 'with', line, obj, body: flat(list) };
      }
      default:
    }
    const own = OWN_WORDS.get(this.word());
    if (own !== undefined && !this.isOp('=', 1) && !this.isOp('.', 1)) this.fail(own);
    if (this.word() !== '' && this.isOp(':', 1) && this.peek(2).t === 'nl') {
      this.fail('a line label (and GoTo) is not run by this app yet');
    }
    const statement = this.#simple(line);
    this.expectEnd();
    return statement;
  }

  #takeEnd(): void {
    this.next();
    this.next();
  }

  #if(line: number): Statement {
    this.next();
    const cond = this.#then();
    if (this.peek().t !== 'nl') return this.#shortIf(line, cond);
    const ends = ['elseif', 'else', 'end if'];
    const branches: { cond: Expr; list: Placed[] }[] = [];
    let found = this.#body(ends, 'End If was expected');
    branches.push({ cond, list: found.list });
    while (found.end === 'elseif') {
      this.next();
      const next = this.#then();
      found = this.#body(ends, 'End If was expected');
      branches.push({ cond: next, list: found.list });
    }
    let last: Placed[] | undefined;
    if (found.end === 'else') {
      this.next();
      last = this.#body(['end if'], 'End If was expected').list;
    }
    if (!this.takeId('endif')) this.#takeEnd();
    return {
      k: 'if',
      line,
      branches: branches.map(({ cond, list }) => ({ cond, body: flat(list) })),
      ...(last && { else: flat(last) }),
    };
  }

  #then(): Expr {
    const cond = this.expr();
    if (!this.takeId('then')) this.fail('Then was expected');
    return cond;
  }

  /** An If on one line. One inside it takes the Else that is nearest. */
  #shortIf(line: number, cond: Expr): Statement {
    if (++this.#short > DEEPEST_BLOCK) this.fail('an If this deep in others is not run by this app');
    const body: Statement[] = [];
    const last: Statement[] = [];
    let current = body;
    while (this.peek().t !== 'nl') {
      if (this.takeOp(':')) continue;
      if (this.isId('else')) {
        if (current === last) break;
        this.next();
        current = last;
        continue;
      }
      const from = this.peek().line;
      if (this.takeId('if')) current.push(this.#shortIf(from, this.#then()));
      else current.push(this.#simple(from));
      if (!this.isId('else')) this.expectEnd();
    }
    this.#short--;
    return { k: 'if', line, branches: [{ cond, body }], ...(last.length > 0 && { else: last }) };
  }

  #forEach(line: number): Statement {
    this.next();
    this.next();
    const v = this.expectId('a name after For Each');
    if (!this.takeId('in')) this.fail('In was expected');
    const over = this.expr();
    const body = this.#loop();
    return { k: 'foreach', line, v, over, body };
  }

  #for(line: number): Statement {
    this.next();
    const v = this.expectId('a name after For');
    if (!this.takeOp('=')) this.fail('a = was expected');
    const from = this.expr();
    if (!this.takeId('to')) this.fail('To was expected');
    const to = this.expr();
    const step = this.takeId('step') ? this.expr() : undefined;
    const body = this.#loop();
    return { k: 'for', line, v, from, to, ...(step && { step }), body };
  }

  /** A loop's body up to its Next, which is taken with the counter it names. */
  #loop(): Body {
    const { list } = this.#body(['next'], 'Next was expected');
    if (this.#closing > 0) this.#closing--;
    else {
      this.next();
      if (this.peek().t === 'id') this.next();
      if (!this.isOp(',')) return flat(list);
      while (this.takeOp(',')) {
        this.#closing++;
        if (this.peek().t === 'id') this.next();
      }
    }
    throw new Unclosed('Next closing more than one For is not run by this app yet');
  }

  #do(line: number): Statement {
    this.next();
    const pre = this.#condition();
    const { list } = this.#body(['loop'], 'Loop was expected');
    this.next();
    const post = this.#condition();
    if (pre && post) this.fail('a Do with a condition at both ends is not VBA');
    return { k: 'do', line, ...(pre && { pre }), ...(post && { post }), body: flat(list) };
  }

  #condition(): Condition | undefined {
    const until = this.isId('until');
    if (!until && !this.isId('while')) return undefined;
    this.next();
    return { until, cond: this.expr() };
  }

  #select(line: number): Statement {
    this.next();
    this.next();
    const subject = this.expr();
    this.#passToStatement();
    const cases: { tests: Test[]; list: Placed[] }[] = [];
    let last: Placed[] | undefined;
    while (this.#endHere() !== 'end select') {
      if (!this.takeId('case')) this.fail('Case was expected');
      if (this.takeId('else')) {
        last = this.#body(['end select'], 'End Select was expected').list;
        break;
      }
      const tests: Test[] = [];
      do tests.push(this.#test());
      while (this.takeOp(','));
      cases.push({ tests, list: this.#body(['case', 'end select'], 'End Select was expected').list });
    }
    this.#takeEnd();
    return {
      k: 'select',
      line,
      subject,
      cases: cases.map(({ tests, list }) => ({ tests, body: flat(list) })),
      ...(last && { else: flat(last) }),
    };
  }

  #test(): Test {
    if (this.takeId('is')) {
      const cmp = this.peek();
      if (cmp.t !== 'op' || !COMPARISONS.has(cmp.v)) return this.fail('a comparison after Is was expected');
      this.next();
      return { op: 'is', cmp: cmp.v as Comparison, e: this.expr() };
    }
    const e = this.expr();
    return this.takeId('to') ? { op: 'to', a: e, b: this.expr() } : { op: '=', e };
  }

  // ---- Declarations inside and outside procedures ----------------------------------------------------------------------

  protected constantList(line: number): [Constant, ...Constant[]] {
    const consts: [Constant, ...Constant[]] = [this.#constant(line)];
    while (this.takeOp(',')) consts.push(this.#constant(line));
    return consts;
  }

  #constant(line: number): Constant {
    const name = this.expectId('a name');
    const isTyped = this.isId('as');
    const type = this.typeName();
    if (!this.takeOp('=')) this.fail('a = was expected');
    return { name, e: this.expr(), line, ...(isTyped && { type }) };
  }

  /** The type after As in lower case; "variant" without one. */
  typeName(): string {
    if (!this.takeId('as')) return 'variant';
    if (this.isId('new')) this.fail('As New is not run by this app yet');
    let type = this.expectId('a type after As');
    while (this.takeOp('.')) type = this.expectId('a type');
    if (this.isOp('*')) this.fail('a String of a fixed length is not run by this app yet');
    return type.toLowerCase();
  }

  declList(line: number): Variable[] {
    const vars: Variable[] = [];
    do {
      if (this.isId('withevents')) this.fail('WithEvents is not run by this app yet');
      const name = this.expectId('a name');
      const isArray = this.takeOp('(');
      if (isArray) {
        while (this.peek().t !== 'nl' && !this.isOp(')')) this.next();
        this.takeOp(')');
      }
      vars.push({ name, type: this.typeName(), isArray, line });
    } while (this.takeOp(','));
    return vars;
  }

  // ---- Simple statements ----------------------------------------------------------------------------------------------

  #simple(line: number): Statement {
    const word = this.word();
    if (word === 'dim' || word === 'static') {
      this.next();
      const vars = this.declList(line);
      return { k: 'dim', line, vars, ...(word === 'static' && { isStatic: true }) };
    }
    if (word === 'const') {
      this.next();
      const [first, ...more] = this.constantList(line);
      return { k: 'const', ...first, ...(more.length > 0 && { more }) };
    }
    if (word === 'redim' || word === 'erase') this.fail('arrays are not run by this app yet');
    if (word === 'exit') {
      this.next();
      const what = this.expectId('Sub, Function, For or Do after Exit').toLowerCase();
      if (!EXITS.has(what)) this.fail(`Exit ${what} is not VBA`);
      return { k: 'exit', line, what: what as ExitOf };
    }
    if (word === 'end' && this.ends(1)) {
      this.next();
      return { k: 'end', line };
    }
    if (word === 'call') {
      this.next();
      return { k: 'call', line, target: this.postfix(), word: true };
    }
    if (word === 'debug' && this.isOp('.', 1) && (this.isId('print', 2) || this.isId('assert', 2))) {
      return this.#debug(line);
    }
    if (word === 'doevents' && this.ends(1)) {
      this.next();
      return { k: 'nop', line };
    }
    const set = this.takeId('set');
    if (!set) this.takeId('let');
    const target = this.postfix();
    if (this.takeOp('=')) return { k: 'assign', line, target, e: this.expr(), set };
    if (set) this.fail('Set must give something a value');
    if (target.k === 'call' && !this.ends() && !this.isOp(',') && !this.isId('else')) {
      // The bracket begins the first value: Foo (a) & b.
      this.at = this.bracketAt;
      return { k: 'call', line, target: target.fn, args: this.callArgsNoParens() };
    }
    return { k: 'call', line, target, args: this.callArgsNoParens() };
  }

  /** What is written to the editor's own window goes nowhere here; its values are worked out all the same. */
  #debug(line: number): Statement {
    this.next();
    this.next();
    const asserts = this.isId('assert');
    this.next();
    const values: Expr[] = [];
    while (!this.ends()) {
      if (!asserts && (this.takeOp(';') || this.takeOp(','))) continue;
      values.push(this.expr());
    }
    return { k: 'nop', line, ...(values.length > 0 && { values }), ...(asserts && { asserts }) };
  }

  callArgsNoParens(): Arg[] {
    const args: Arg[] = [];
    if (this.ends()) return args;
    for (;;) {
      args.push(this.isOp(',') ? {} : this.arg());
      if (!this.takeOp(',')) return args;
      if (this.ends()) return [...args, {}];
    }
  }
}

/** Words that a list can end at, but for those that begin with End. */
const ENDS: ReadonlySet<string> = new Set(['else', 'elseif', 'next', 'loop', 'wend', 'case']);

/** A block whose end is missing: reading goes on where it was looked for. */
class Unclosed extends Unreadable {}
