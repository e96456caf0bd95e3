// The facts of the computer as one record. Each is read when it is first needed and then held for the run: asking the
// system takes up to half a second. Nothing but the self-check replaces them.

import type { ComputerFacts } from './types.ts';

type FactReaders = { readonly [Name in keyof ComputerFacts]: () => ComputerFacts[Name] };

interface FactsHolder {
  readonly facts: ComputerFacts;
  /** For the self-check: these are the facts from now on. */
  replace(facts: Partial<ComputerFacts>): void;
}

export function holdFacts(readers: FactReaders): FactsHolder {
  const held = new Map<keyof ComputerFacts, unknown>();
  const read = <Name extends keyof ComputerFacts>(name: Name): ComputerFacts[Name] => {
    if (!held.has(name)) held.set(name, readers[name]());
    return held.get(name) as ComputerFacts[Name];
  };
  return {
    facts: {
      get regional() {
        return read('regional');
      },
      get printer() {
        return read('printer');
      },
      get userName() {
        return read('userName');
      },
      /** Another screen may be the main one by now, so this is asked each time unless a check has set it. */
      get screenScale() {
        return held.has('screenScale') ? (held.get('screenScale') as number) : readers.screenScale();
      },
    },
    replace: facts => {
      for (const [name, value] of Object.entries(facts)) held.set(name as keyof ComputerFacts, value);
    },
  };
}
