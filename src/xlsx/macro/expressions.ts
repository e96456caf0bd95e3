/**
 * The place in a module's tokens that its readers share, and the reading of values.
 *
 * A reading that fails throws an `Unreadable` with a clause that says why; the reader of statements catches it. How deep a
 * value or a block may lie in another is counted, so that no code, however written, can exhaust the stack here, in the
 * check or in a run.
 */
import type { Token } from './tokens.ts';
import type { Arg, Expr } from './tree.ts';

/** Thrown for what cannot be read. No `Error`: code can be unreadable on every line, and each would note its stack. */
export class Unreadable {
  readonly message: string;

  constructor(message: string) {
    this.message = message;
  }
}

/** Values within values, a chain of operators counting one for each. */
const DEEPEST = 250;
/** Readings within each other; a bracket takes two. */
const DEEPEST_READING = 120;

/** How tightly operators bind, by their words in lower case. */
const LEVELS: ReadonlyMap<string, number> = new Map([
  ['imp', 1],
  ['eqv', 2],
  ['xor', 3],
  ['or', 4],
  ['and', 5],
  ...['=', '<>', '<', '>', '<=', '>=', 'like', 'is'].map((op): [string, number] => [op, 7]),
  ['&', 8],
  ['+', 9],
  ['-', 9],
  ['mod', 10],
  ['\\', 11],
  ['*', 12],
  ['/', 12],
  ['^', 14],
]);
const NOT = 6;
const SIGN = 13;
const POWER = 14;

export class Cursor {
  at = 0;
  readonly tokens: readonly Token[];
  /** How many values the value read last has within each other. */
  #height = 0;
  #nested = 0;

  constructor(tokens: readonly Token[]) {
    this.tokens = tokens;
  }

  peek(k = 0): Token {
    return this.tokens[Math.min(this.at + k, this.tokens.length - 1)]!;
  }

  next(): Token {
    const token = this.peek();
    if (this.at < this.tokens.length - 1) this.at++;
    return token;
  }

  get isAtEnd(): boolean {
    return this.at >= this.tokens.length - 1;
  }

  /** The word here in lower case; '' for anything else. */
  word(k = 0): string {
    const token = this.peek(k);
    return token.t === 'id' ? token.v.toLowerCase() : '';
  }

  isId(w: string, k = 0): boolean {
    return this.word(k) === w;
  }

  isOp(v: string, k = 0): boolean {
    const token = this.peek(k);
    return token.t === 'op' && token.v === v;
  }

  /** Whether the statement ends here. */
  ends(k = 0): boolean {
    return this.peek(k).t === 'nl' || this.isOp(':', k);
  }

  takeId(w: string): boolean {
    const is = this.isId(w);
    if (is) this.next();
    return is;
  }

  takeOp(v: string): boolean {
    const is = this.isOp(v);
    if (is) this.next();
    return is;
  }

  expectId(what: string): string {
    const token = this.peek();
    if (token.t !== 'id') return this.fail(`${what} was expected here`);
    this.next();
    return token.v;
  }

  fail(why: string): never {
    throw new Unreadable(why);
  }

  restOfLine(): void {
    while (this.peek().t !== 'nl') this.next();
  }

  lineWords(from: number, to: number): string {
    const words: string[] = [];
    for (const token of this.tokens.slice(from, to)) {
      if (token.t === 'str') words.push(`"${token.v}"`);
      else if (token.t !== 'nl') words.push(token.t === 'bad' ? token.text : String(token.v));
    }
    return words.join(' ');
  }

  // ---- Values ---------------------------------------------------------------------------------------------------------

  expr(): Expr {
    return this.#value(1);
  }

  /** Notes that a value holds others of so many. */
  #reaches(height: number): void {
    if (height >= DEEPEST) this.fail('a value this long or this deep is not run by this app');
    this.#height = height + 1;
  }

  /** Reads what binds at least as tightly as a level. */
  #value(level: number): Expr {
    if (++this.#nested > DEEPEST_READING) this.fail('brackets this deep are not run by this app');
    let [left, tightest] = this.#operand(level);
    let height = this.#height;
    for (;;) {
      const token = this.peek();
      const op = token.t === 'op' ? token.v : token.t === 'id' ? token.v.toLowerCase() : '';
      const binds = op === '' ? undefined : LEVELS.get(op);
      if (binds === undefined || binds < level || binds > tightest) break;
      this.next();
      const right = binds === POWER ? this.#exponent() : this.#value(binds + 1);
      left = { k: 'bin', op, a: left, b: right };
      this.#reaches(Math.max(height, this.#height));
      height = this.#height;
      tightest = binds;
    }
    this.#nested--;
    return left;
  }

  /** An operand, and how tightly an operator after it may bind to it. */
  #operand(level: number): [Expr, number] {
    if (level <= NOT && this.takeId('not')) return [this.#signed('not', NOT), NOT - 1];
    if (level <= SIGN) {
      if (this.takeOp('-')) return [this.#signed('-', SIGN), SIGN - 1];
      if (this.takeOp('+')) return [this.#signed('+', SIGN), SIGN - 1];
    }
    return [this.postfix(), POWER];
  }

  #signed(op: '-' | '+' | 'not', level: number): Expr {
    const e = this.#value(level);
    this.#reaches(this.#height);
    return { k: 'un', op, e };
  }

  #exponent(): Expr {
    const op = this.takeOp('-') ? '-' : this.takeOp('+') ? '+' : null;
    const e = this.postfix();
    if (op === null) return e;
    this.#reaches(this.#height);
    return { k: 'un', op, e };
  }

  /** Where the bracket stands that the last value read by `postfix` ends in. */
  protected bracketAt = 0;

  /** A value with the members and the bracketed values after it. */
  postfix(): Expr {
    let value = this.#primary();
    for (;;) {
      const height = this.#height;
      const from = this.at;
      if (this.takeOp('(')) {
        const args = this.#args();
        this.bracketAt = from;
        value = { k: 'call', fn: value, args };
        this.#reaches(Math.max(height, this.#height));
      } else if (this.takeOp('.')) {
        value = { k: 'member', of: value, name: this.expectId('a name after the full stop') };
        this.#reaches(height);
      } else if (this.isOp('!')) {
        this.fail("a ! between names (a collection's member by name) is not run by this app yet");
      } else return value;
    }
  }

  #primary(): Expr {
    const token = this.peek();
    this.#height = 1;
    switch (token.t) {
      case 'num':
        if (token.vt === 'bad') this.fail('a number written with a type sign this app does not run (! or @)');
        this.next();
        return { k: 'num', v: token.v, vt: token.vt };
      case 'str':
        this.next();
        return { k: 'str', v: token.v };
      case 'bad':
        return this.fail(token.v);
      case 'id':
        return this.#named(token.v);
      case 'op':
        if (this.takeOp('.')) return { k: 'member', name: this.expectId('a name after the full stop') };
        if (this.takeOp('(')) {
          const e = this.expr();
          if (!this.takeOp(')')) this.fail('a ) was expected');
          this.#reaches(this.#height);
          return { k: 'paren', e };
        }
        break;
      default:
    }
    return this.fail('a value was expected here');
  }

  #named(name: string): Expr {
    const word = name.toLowerCase();
    if (word === 'new' || word === 'typeof' || word === 'addressof') this.fail(`${name} is not run by this app yet`);
    this.next();
    switch (word) {
      case 'true':
      case 'false':
        return { k: 'bool', v: word === 'true' };
      case 'empty':
      case 'nothing':
      case 'null':
        return { k: word };
      default:
        return { k: 'name', name };
    }
  }

  /** The values of a bracketed list, its opening bracket taken. */
  #args(): Arg[] {
    const args: Arg[] = [];
    let height = 0;
    if (!this.takeOp(')')) {
      do {
        args.push(this.isOp(',') || this.isOp(')') ? {} : this.arg());
        height = Math.max(height, this.#height);
      } while (this.takeOp(','));
      if (!this.takeOp(')')) this.fail('a , or ) was expected in the list of values');
    }
    this.#height = height;
    return args;
  }

  arg(): Arg {
    const token = this.peek();
    if (token.t !== 'id' || !this.isOp(':=', 1)) return { e: this.expr() };
    this.next();
    this.next();
    return { e: this.expr(), name: token.v };
  }

  /** Begins anew after a reading that failed. */
  recover(at: number): void {
    this.at = at;
    this.#nested = 0;
  }
}
