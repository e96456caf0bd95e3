/** What macros cost apart from the cells they change, and the reading of a long project. */
import { parseProject } from '../src/xlsx/macro/parse.ts';
import { readProject } from '../src/xlsx/macro/project.ts';
import { runMacro } from '../src/xlsx/macro/run.ts';
import { macroHost } from '../test/macrohost.ts';
import { madeProject } from '../test/macroproject.ts';
import { type Measure, timed } from './measure.ts';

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

export const measures: readonly Measure[] = [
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
