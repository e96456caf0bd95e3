/** A formula worked out one piece at a time, the next piece underlined, until its answer is left. */
import type { FormulaStep } from '../../bridge/types.ts';
import { qor } from '../app/bridge.ts';
import { type Chosen, readCells } from '../app/command.ts';
import { $, el, say } from '../app/elements.ts';
import type { Feature } from '../app/types.ts';
import { press, words } from './parts.ts';
import { pageWindow } from './window.ts';

type Form = {
  readonly ref: string;
  readonly steps: readonly FormulaStep[];
  at: number;
  /** Why the steps stop before the answer; null when they reach it. */
  readonly why: string | null;
};

/** A step as the bar writes a formula; the answer alone is none. */
function stepWords({ text, mark }: FormulaStep, isAnswer: boolean): readonly (string | Node)[] {
  if (mark === null) return [isAnswer ? text : `=${text}`];
  return [`=${text.slice(0, mark[0])}`, el('u', 'cv-step-now', text.slice(...mark)), text.slice(mark[1])];
}

const stepper = pageWindow<Form>({
  id: 'stepper',
  heading: ['stepper-head', 'Step through'],
  about: 'sheet',
  width: 'wide',
  make: () => {
    const formula = words('', 'stepper-formula');
    formula.ariaLive = 'polite';
    // Long formulas are scrolled with the keys too.
    formula.tabIndex = 0;
    return {
      body: [words('', 'stepper-where'), formula, words('', 'stepper-said')],
      aside: [press('Start again', 'stepper-again')],
      close: press('Close', 'window-close', 'stepper-close'),
      main: press('Work it out', 'stepper-next'),
    };
  },
  first: () => $('stepper-next'),
  draw: ({ ref, steps, at, why }) => {
    const isLast = at === steps.length - 1;
    $('stepper-where').textContent = `${ref}, one piece at a time${isLast ? '' : ' — the next piece is underlined'}.`;
    const formula = $('stepper-formula');
    formula.replaceChildren(...stepWords(steps[at]!, isLast && why === null));
    say('stepper-said', isLast ? (why ?? `${ref} comes to this.`) : '');
    $<HTMLButtonElement>('stepper-next').disabled = isLast;
  },
});

/** The underlined piece of a long formula is brought into sight, in the middle where there is room. */
function revealPiece(): void {
  const formula = $('stepper-formula');
  const piece = formula.querySelector<HTMLElement>('.cv-step-now');
  formula.scrollTop = piece ? piece.offsetTop - formula.offsetTop - formula.clientHeight / 2 : 0;
}

async function open(): Promise<void> {
  let refused: { readonly steps: readonly FormulaStep[]; readonly why: string } | null = null;
  const found = await readCells(async ({ book, sheet, active }) => {
    const answer = await qor.steps(book, sheet, active);
    if (answer.ok || !answer.steps?.length) return answer;
    // Steps that stop early are shown as far as they go.
    refused = { steps: answer.steps, why: answer.why };
    return { ...answer, ok: true as const, steps: answer.steps };
  }, 'That could not be stepped through.');
  if (found === null) return;
  show(found.chosen, found.steps, (refused as { readonly why: string } | null)?.why ?? null);
}

function show({ active }: Chosen, steps: readonly FormulaStep[], why: string | null): void {
  stepper.open({ ref: active, steps, at: 0, why });
  revealPiece();
}

const go = stepper.whileOpen((form, to: (at: number) => number) => {
  form.at = Math.min(form.steps.length - 1, to(form.at));
  stepper.redraw();
  revealPiece();
  // The last step leaves nothing to work out.
  const next = $<HTMLButtonElement>('stepper-next');
  (next.disabled ? $('stepper-again') : next).focus();
});

export const stepperFeature: Feature = {
  windows: [stepper],
  actions: {
    'stepper-open': open,
    'stepper-next': () => go(at => at + 1),
    'stepper-again': () => go(() => 0),
  },
};
