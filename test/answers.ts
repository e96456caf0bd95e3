/** Every operation of the bridge answered: by a check's own handlers, and for the rest as if there were nothing to tell. */
import { type Handlers, OPERATIONS } from '../src/bridge/operations.ts';

export type SomeAnswers = Partial<Handlers<typeof OPERATIONS>>;

const NO_BUNDLES = { groups: [], depth: 0, below: true };

/** What the page asks by itself, without anybody having pressed anything. */
const QUIET: SomeAnswers = {
  about: () => ({ name: 'Calvora', version: '1', shell: '', engine: '', runtime: '', platform: '', updates: null }),
  defaultAsk: () => ({ ask: false }),
  functionHelp: () => [],
  outlineOf: () => ({ rows: NO_BUNDLES, cols: NO_BUNDLES }),
  recentWorkbooks: () => [],
  siftsOn: () => [],
  templateCatalogue: () => ({ designs: [], categories: [], kinds: [] }),
  warnings: () => [],
  workWaiting: () => [],
};

export function answersBeside(own: SomeAnswers): Handlers<typeof OPERATIONS> {
  const none = Object.keys(OPERATIONS).map(name => [name, () => ({ ok: false, why: `Nobody answers ${name} here.` })]);
  return { ...Object.fromEntries(none), ...QUIET, ...own };
}
