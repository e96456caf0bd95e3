/** Operations are written as functions over a state. Whoever holds one hands them out with the state given already. */

type Written<State> = { readonly [name: string]: (state: State, ...given: never[]) => unknown };

export type OperationsOf<State, All extends Written<State>> = {
  readonly [Name in keyof All]: All[Name] extends (state: State, ...given: infer Given) => infer Answer
    ? (...given: Given) => Answer
    : never;
};

export const operationsOver = <State, All extends Written<State>>(state: State, all: All): OperationsOf<State, All> =>
  Object.fromEntries(
    Object.entries(all).map(([name, operation]) => [name, operation.bind(null, state)]),
  ) as OperationsOf<State, All>;
