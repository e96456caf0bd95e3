/** What macros cost, with the cells they change and apart from them, and the reading of a long project. */

import type { Session } from '../src/main/session/index.ts';
import { parseProject } from '../src/xlsx/macro/parse.ts';
import { readProject } from '../src/xlsx/macro/project.ts';
import { runMacro } from '../src/xlsx/macro/run.ts';
import type { PasteItem } from '../src/xlsx/rail/cells/paste.ts';
import { macroBook, moduleOf } from '../test/macrobook.ts';
import { macroHost } from '../test/macrohost.ts';
import { madeProject } from '../test/macroproject.ts';
import { cellNamed } from '../test/places.ts';
import { openedSession } from './ledger.ts';
import { compared, type Measure, timed } from './measure.ts';

const START = { sheet: 0, area: { top: 1, left: 1, bottom: 1, right: 1 }, active: { row: 1, col: 1 } };

const steps = (count: number) => () => {
  const code = `Sub Main()\nDim i As Long, x As Long\nFor i = 1 To ${count / 2 - 10}\nx = x + i Mod 7\nNext\nEnd Sub`;
  const run = runMacro([{ name: 'M', kind: 'standard', code }], { module: 'M', name: 'Main' }, macroHost(), START);
  if (!run.ok) throw new Error(run.why);
};

const procedures = Array.from(
  { length: 1000 },
  (_, n) => `Sub Macro${n}()\r\n${'    Range("A1").Value = Range("B1").Value + 1\r\n'.repeat(8)}End Sub\r\n`,
);
const long = madeProject({ modules: [{ name: 'Module1', kind: 'standard', source: procedures.join('') }] });

/** A workbook with figures and formulas beside the cells that macros work on, one of them read by a total. */
const figures = Object.fromEntries(
  Array.from({ length: 5000 }, (_, at) => [
    [`J${at + 1}`, at + 1],
    [`K${at + 1}`, [`J${at + 1}*2`, 2 * at + 2]],
  ]).flat(),
);

const opened = (...lines: readonly string[]): Session => {
  const code = ['Sub Main()', 'Dim r As Long, x As Double', ...lines, 'End Sub'].join('\n');
  const session = openedSession(macroBook([moduleOf(code)], { Sheet1: { ...figures, L1: ['SUM(A1:A9)', 0] } }));
  // Every formula is read before the first change.
  session.type(0, cellNamed('Z1'), '1');
  return session;
};

const run = (session: Session): void => {
  const answer = session.runMacro('Main', { sheet: 0, ref: 'A1', active: 'A1' });
  if (!answer.ok) throw new Error(answer.why);
};

const FIGURES = Array.from({ length: 10_000 }, (_, at): PasteItem[] => [{ value: { kind: 'n', v: at } }]);

export const measures: readonly Measure[] = [
  {
    what: '10,000 cells given a value one by one by a macro',
    beside: 'one paste of them',
    promised: { times: 5 },
    measure: compared(4, {
      before: () => [opened('For r = 1 To 10000', 'Cells(r, 1).Value = r', 'Next'), opened()] as const,
      work: ([session]) => run(session),
      unavoidable: ([, { rail }]) => {
        if (!rail?.paste(0, 1, 1, FIGURES).ok) throw new Error('nothing was pasted');
        rail.parts();
      },
    }),
  },
  {
    what: '10,000 cells read by a macro, and every second one coloured',
    beside: 'the same read without a colour',
    promised: { ms: 1000 },
    measure: compared(3, {
      before: () => {
        const read = ['For r = 1 To 10000', 'x = x + Cells(r, 10).Value2'];
        const colour = 'If r Mod 2 = 0 Then Cells(r, 10).Interior.Color = 255';
        return [opened(...read, colour, 'Next'), opened(...read, 'Next')] as const;
      },
      work: ([session]) => run(session),
      unavoidable: ([, session]) => run(session),
    }),
  },
  {
    what: '1,000,000 steps of a macro without cells',
    beside: '10,000 steps',
    promised: { ms: 1000 },
    measure: () => ({ took: timed(steps(1_000_000)), unavoidable: timed(steps(10_000)) }),
  },
  {
    what: 'a project of 10,000 lines read and its macros listed',
    beside: 'its code read for a run',
    promised: { ms: 100 },
    measure: () => {
      const project = readProject(long);
      if (!project.ok) throw new Error(project.why);
      return { took: timed(() => readProject(long)), unavoidable: timed(() => parseProject(project.modules)) };
    },
  },
];
