/**
 * Writes what a person does as a macro, in the lines that Excel's own recorder writes: the cells chosen, when they are
 * not chosen already, then what was done to them. What Excel would not run back the same is not recorded.
 */
import { colName } from '../read/view.ts';
import { bytesIn } from './codepages.ts';
import { a1ToR1C1 } from './r1c1.ts';
import type { MacroRecording, RecordStep } from './types.ts';

const ALIGNED: ReadonlyMap<unknown, string> = new Map([
  ['left', 'xlLeft'],
  ['center', 'xlCenter'],
  ['right', 'xlRight'],
  ['general', 'xlGeneral'],
]);

/** A text as VBA writes it, which has no line break inside quotes. */
const quoted = (text: string): string =>
  `"${text.replaceAll('"', '""').replaceAll('\r', '" & Chr(13) & "').replaceAll('\n', '" & Chr(10) & "')}"`;

/** A line of code; the macro editor takes few more. */
const LONGEST = 1000;

/** VBA's number for a colour "RRGGBB". */
export function colourNumber(hex: string): number {
  const n = Number.parseInt(hex, 16);
  return (n >> 16) + (n & 0xff00) + (n & 0xff) * 0x10000;
}

/** The lines of a With block. */
const block = (object: string, ...lines: readonly string[]): string[] => [
  `With ${object}`,
  ...lines.map(line => `    ${line}`),
  'End With',
];

/** What a step does to the cells chosen; a clause when it is not recorded. */
function done(step: RecordStep): readonly string[] | string {
  switch (step.kind) {
    case 'clear':
      return ['Selection.ClearContents'];
    case 'type':
      return typed(step);
    case 'format':
      return formatted(step) ?? 'that change of look is not recorded yet';
    default:
      return 'that is not recorded yet';
  }
}

function typed({ text, row, col, sameInAmerica }: RecordStep & { readonly kind: 'type' }): readonly string[] | string {
  if (text === '') return ['Selection.ClearContents'];
  if (text.startsWith('=') && text.length > 1) {
    const formula = a1ToR1C1(text, row, col);
    if (formula === null) return `the formula ${text} names cells in a way this app does not record yet`;
    return [`ActiveCell.FormulaR1C1 = ${quoted(formula)}`];
  }
  if (!sameInAmerica) {
    return `${text} reads differently to an American Excel, which is how Excel runs a recorded macro's words back`;
  }
  return [`ActiveCell.FormulaR1C1 = ${quoted(text)}`];
}

function formatted({ attr, to, code }: RecordStep & { readonly kind: 'format' }): readonly string[] | null {
  switch (attr) {
    case 'bold':
    case 'italic':
      return [`Selection.Font.${attr === 'bold' ? 'Bold' : 'Italic'} = ${to === true ? 'True' : 'False'}`];
    case 'color':
      return block('Selection.Font', `.Color = ${colourNumber(String(to))}`, '.TintAndShade = 0');
    case 'fill': {
      const plain = ['.TintAndShade = 0', '.PatternTintAndShade = 0'];
      if (to === 'none') return block('Selection.Interior', '.Pattern = xlNone', ...plain);
      const colour = `.Color = ${colourNumber(String(to))}`;
      return block('Selection.Interior', '.Pattern = xlSolid', '.PatternColorIndex = xlAutomatic', colour, ...plain);
    }
    case 'numFmt':
    case 'numFmtCode':
      return code ? [`Selection.NumberFormat = ${quoted(code)}`] : null;
    case 'hAlign': {
      const way = ALIGNED.get(to);
      return way === undefined ? null : [`Selection.HorizontalAlignment = ${way}`];
    }
    default:
      return null;
  }
}

/** Without a code page any letter is taken; a project keeps its code in one. */
export function recording(name: string, codePage: number | null = null): MacroRecording {
  const lines: string[] = [];
  let chosen: string | null = null;
  const write = (...more: readonly string[]): void => {
    for (const line of more) lines.push(`    ${line}`);
  };
  /** The lines of a step, or a clause why it has none. */
  const linesOf = (step: RecordStep): readonly string[] | string => {
    if (step.kind === 'width') {
      // Chosen first, as Excel records it, they would take in every column that joined cells reach.
      return [`Columns("${colName(step.from)}:${colName(step.to)}").ColumnWidth = ${step.chars}`];
    }
    const made = done(step);
    if (typeof made === 'string') return made;
    if (made.some(line => line.length > LONGEST)) return 'a text this long is not recorded yet';
    return codePage !== null && made.some(line => bytesIn(line, codePage) === null)
      ? "that has a letter this workbook's macros cannot hold (they are kept in its code page)"
      : made;
  };
  return {
    get steps() {
      return lines.length;
    },
    problem(step) {
      const made = linesOf(step);
      return typeof made === 'string' ? made : null;
    },
    add(step) {
      const made = linesOf(step);
      if (typeof made === 'string') return made;
      const ref = step.kind === 'width' ? null : step.ref;
      if (ref !== null && ref !== chosen) write(`Range(${quoted(ref)}).Select`);
      chosen = ref;
      write(...made);
      return null;
    },
    code: () => [`Sub ${name}()`, "'", `' ${name} Macro`, "'", '', "'", ...lines, 'End Sub'].join('\r\n'),
  };
}
