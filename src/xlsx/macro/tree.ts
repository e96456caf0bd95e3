/** What a macro's code is read into: the tree that the check and the interpreter walk. Names stand as written. */
import type { ModuleKind, NumberKind } from './types.ts';

export type Comparison = '=' | '<>' | '<' | '>' | '<=' | '>=';

export type Expr =
  | { readonly k: 'num'; readonly v: number; readonly vt: NumberKind }
  | { readonly k: 'str'; readonly v: string }
  | { readonly k: 'bool'; readonly v: boolean }
  | { readonly k: 'empty' | 'nothing' | 'null' }
  | NameExpr
  | { readonly k: 'paren'; readonly e: Expr }
  | MemberExpr
  | CallExpr
  | { readonly k: 'un'; readonly op: '-' | '+' | 'not'; readonly e: Expr }
  | { readonly k: 'bin'; readonly op: string; readonly a: Expr; readonly b: Expr };

type NameExpr = { readonly k: 'name'; readonly name: string };

/** Without `of` it belongs to the object of the innermost With. */
export type MemberExpr = { readonly k: 'member'; readonly of?: Expr; readonly name: string };

export type CallExpr = { readonly k: 'call'; readonly fn: Expr; readonly args: readonly Arg[] };

/** Without `e` its place was left empty. */
export type Arg = { readonly e?: Expr; readonly name?: string };

export type Body = readonly Statement[];

export type Variable = {
  readonly name: string;
  /** In lower case, "variant" when none is given. */
  readonly type: string;
  readonly isArray: boolean;
  readonly line: number;
};

export type Condition = { readonly until: boolean; readonly cond: Expr };

export type Test =
  | { readonly op: '='; readonly e: Expr }
  | { readonly op: 'to'; readonly a: Expr; readonly b: Expr }
  | { readonly op: 'is'; readonly cmp: Comparison; readonly e: Expr };

export type ExitOf = 'sub' | 'function' | 'for' | 'do' | 'property';

/** Lines count from 1. */
type At<K extends string> = { readonly k: K; readonly line: number };

export type Statement =
  /** `keeps`: written with Static, so that it holds its value from call to call. */
  | (At<'dim'> & { readonly vars: readonly Variable[]; readonly isStatic?: true })
  /** `more`: the others that the same line declares. */
  | ({ readonly k: 'const'; readonly more?: readonly Constant[] } & Constant)
  | (At<'assign'> & { readonly target: Expr; readonly e: Expr; readonly set: boolean })
  /** `word`: written with Call, where brackets hold the values. */
  | (At<'call'> & { readonly target: Expr; readonly args?: readonly Arg[]; readonly word?: true })
  | (At<'if'> & { readonly branches: readonly { readonly cond: Expr; readonly body: Body }[]; readonly else?: Body })
  | (At<'for'> & {
      readonly v: string;
      readonly from: Expr;
      readonly to: Expr;
      readonly step?: Expr;
      readonly body: Body;
    })
  | (At<'foreach'> & { readonly v: string; readonly over: Expr; readonly body: Body })
  | (At<'do'> & { readonly pre?: Condition; readonly post?: Condition; readonly body: Body })
  | (At<'select'> & {
      readonly subject: Expr;
      readonly cases: readonly { readonly tests: readonly Test[]; readonly body: Body }[];
      readonly else?: Body;
    })
  | (At<'with'> & { readonly obj: Expr; readonly body: Body })
  | (At<'exit'> & { readonly what: ExitOf })
  | At<'end'>
  /** Nothing comes of it but what its values do: Debug.Print works them out, Debug.Assert has to find one True. */
  | (At<'nop'> & { readonly values?: readonly Expr[]; readonly asserts?: true })
  | (At<'unknown'> & Unread);

/** A line that could not be read, in words, and why. */
export type Unread = { readonly line: number; readonly words: string; readonly why: string };

export type Constant = {
  readonly name: string;
  readonly e: Expr;
  readonly line: number;
  /** In lower case, when one is given. */
  readonly type?: string;
};

export type Param = {
  readonly name: string;
  readonly byval: boolean;
  readonly optional: boolean;
  readonly def?: Expr;
  readonly type: string;
  readonly paramArray: boolean;
  readonly isArray?: true;
};

export type Proc = {
  readonly module: string;
  readonly moduleKind: ModuleKind;
  readonly kind: 'Sub' | 'Function' | 'Property';
  readonly name: string;
  readonly private: boolean;
  readonly static: boolean;
  readonly params: readonly Param[];
  readonly returns: string;
  readonly body: Body;
  readonly line: number;
  readonly end: number;
};

export type ModuleTree = {
  readonly name: string;
  readonly kind: ModuleKind;
  readonly vars: readonly Variable[];
  readonly consts: readonly Constant[];
  readonly procs: readonly Proc[];
  readonly unknown: readonly Unread[];
  readonly explicit: boolean;
};

export type ProjectTree = {
  /** By name in lower case. */
  readonly procs: ReadonlyMap<string, readonly Proc[]>;
  readonly modules: readonly ModuleTree[];
};

/** A module to be read. */
export type ModuleText = { readonly name: string; readonly kind: ModuleKind; readonly code: string | null };
