/**
 * What names mean in a project: which procedure a call reaches, and what a procedure declares.
 *
 * A variable is made once a call, wherever its Dim stands. `s$` and `s` are one variable.
 */
import type { Body, Constant, ModuleTree, Proc, ProjectTree, Statement, Variable } from './tree.ts';
import type { VariableKind } from './types.ts';

const KINDS: ReadonlySet<string> = new Set<VariableKind>([
  'variant',
  'integer',
  'long',
  'double',
  'string',
  'boolean',
  'range',
  'object',
  'worksheet',
]);

/** The kind of a variable, a parameter or an answer; null for one that no macro can have here. */
export function kindOf(type: string, name: string): VariableKind | null {
  if (type === 'variant' && name.endsWith('$')) return 'string';
  return KINDS.has(type) ? (type as VariableKind) : null;
}

const keys = new Map<string, string>();
/** Names kept by their keys: as many as a macro uses again and again. */
const MOST_KEYS = 10_000;

/** What a name is looked up by. */
export function keyOf(name: string): string {
  const known = keys.get(name);
  if (known !== undefined) return known;
  const lower = name.toLowerCase();
  const key = lower.endsWith('$') ? lower.slice(0, -1) : lower;
  if (keys.size >= MOST_KEYS) keys.clear();
  keys.set(name, key);
  return key;
}

/** Every statement of a body, each before those inside it. */
export function* statementsIn(body: Body): Generator<Statement> {
  for (const statement of body) {
    yield statement;
    for (const inner of bodiesOf(statement)) yield* statementsIn(inner);
  }
}

function bodiesOf(statement: Statement): readonly Body[] {
  switch (statement.k) {
    case 'if':
      return [...statement.branches.map(({ body }) => body), ...(statement.else ? [statement.else] : [])];
    case 'select':
      return [...statement.cases.map(({ body }) => body), ...(statement.else ? [statement.else] : [])];
    case 'for':
    case 'foreach':
    case 'do':
    case 'with':
      return [statement.body];
    default:
      return [];
  }
}

/** A variable as it is made again at each call. */
type Local = Variable & { readonly key: string; readonly kind: VariableKind };

const localOf = (variable: Variable): Local => ({
  ...variable,
  key: keyOf(variable.name),
  kind: kindOf(variable.type, variable.name) ?? 'variant',
});

/** What a procedure declares in its body. */
type Locals = {
  readonly vars: readonly Local[];
  /** Those of Static lines, which last from call to call. */
  readonly lasting: readonly Local[];
  readonly consts: readonly Constant[];
};

const locals = new WeakMap<Proc, Locals>();

export function localsOf(proc: Proc): Locals {
  let found = locals.get(proc);
  if (found === undefined) {
    const vars: Local[] = [];
    const lasting: Local[] = [];
    const consts: Constant[] = [];
    for (const statement of statementsIn(proc.body)) {
      if (statement.k === 'dim') {
        const list = statement.isStatic || proc.static ? lasting : vars;
        for (const variable of statement.vars) list.push(localOf(variable));
      } else if (statement.k === 'const') {
        consts.push(statement);
        for (const constant of statement.more ?? []) consts.push(constant);
      }
    }
    locals.set(proc, (found = { vars, lasting, consts }));
  }
  return found;
}

const places = new WeakMap<Proc, ReadonlyMap<string, number>>();

/** Where each of a procedure's parameters stands, by its key. */
export function placesOf(proc: Proc): ReadonlyMap<string, number> {
  let found = places.get(proc);
  if (found === undefined) places.set(proc, (found = new Map(proc.params.map(({ name }, at) => [keyOf(name), at]))));
  return found;
}

/** A module's names by their keys. */
export type ModuleNames = {
  readonly tree: ModuleTree;
  readonly vars: ReadonlyMap<string, Variable>;
  readonly consts: ReadonlyMap<string, Constant>;
  readonly procs: ReadonlyMap<string, readonly Proc[]>;
};

export class Scope {
  readonly #modules: ReadonlyMap<string, ModuleNames>;
  /** What every module can call: the public procedures of standard modules. */
  readonly #open: ReadonlyMap<string, readonly Proc[]>;

  constructor({ modules }: ProjectTree) {
    this.#modules = new Map(
      modules.map(tree => [
        tree.name,
        {
          tree,
          vars: new Map(tree.vars.map(one => [keyOf(one.name), one])),
          consts: new Map(tree.consts.map(one => [keyOf(one.name), one])),
          procs: Map.groupBy(tree.procs, ({ name }) => keyOf(name)),
        },
      ]),
    );
    const open = modules
      .filter(({ kind }) => kind === 'standard')
      .flatMap(({ procs }) => procs.filter(proc => !proc.private));
    this.#open = Map.groupBy(open, ({ name }) => keyOf(name));
  }

  module(name: string): ModuleNames {
    return this.#modules.get(name)!;
  }

  /** The procedures that a bare name means in a module: its own, or else the public ones; more than one is no good. */
  procsOf(module: string, key: string): readonly Proc[] {
    return this.module(module).procs.get(key) ?? this.#open.get(key) ?? [];
  }
}
