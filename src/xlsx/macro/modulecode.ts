/** A module's code as the macro editor shows it, and the procedures that begin in it. */
import type { MacroProcedure } from './types.ts';

const BREAK = /\r\n|\n|\r/;

/** What the editor hides: a class's heading, and the Attribute lines. */
export function shownCode(source: string): string {
  let lines = source.split(BREAK);
  if (lines.at(-1) === '') lines.pop();
  if (/^VERSION \d/.test(lines[0] ?? '')) {
    const end = lines.indexOf('END');
    lines = end < 0 ? [] : lines.slice(end + 1);
  }
  return lines.filter(line => !isAttribute(line)).join('\r\n');
}

export const isAttribute = (line: string): boolean => /^Attribute\s/i.test(line);

/** A line as VBA reads it, its comment cut, with the first and last line of the code it spans, from 0. */
type LogicalLine = { readonly text: string; readonly at: number; readonly to: number };

function logicalLines(code: string): LogicalLine[] {
  const lines = code.split(BREAK);
  const logical: LogicalLine[] = [];
  let carried: string[] = [];
  let at = 0;
  const end = (to: number): void => {
    logical.push({ text: withoutComment(carried.join(' ')), at, to });
    carried = [];
  };
  for (const [n, line] of lines.entries()) {
    if (carried.length === 0) at = n;
    const text = carried.length === 0 ? line : line.trim();
    const cut = withoutCarry(text, carried.length > 0);
    if (cut === null) {
      carried.push(text);
      end(n);
    } else if (cut !== '') carried.push(cut);
  }
  if (carried.length > 0) end(lines.length - 1);
  return logical;
}

/** A line without the underscore that carries it on; null for one that ends. */
function withoutCarry(line: string, isCarried: boolean): string | null {
  const text = line.trimEnd();
  if (!text.endsWith('_')) return null;
  const before = text.slice(0, -1);
  const cut = before.trimEnd();
  return cut.length < before.length || (isCarried && before === '') ? cut : null;
}

function withoutComment(line: string): string {
  if (!line.includes("'")) return line;
  let isQuoted = false;
  for (let at = 0; at < line.length; at++) {
    const char = line[at];
    if (char === '"') isQuoted = !isQuoted;
    else if (char === "'" && !isQuoted) return line.slice(0, at);
  }
  return line;
}

const PRIVATE_MODULE = /^\s*Option\s+Private\s+Module\s*$/i;
/** At the head of a line, be it numbered, or after a colon at its end. */
const PROCEDURE_END = /(?:^\s*(?:\d+\s*:?\s*)?End\s+(Sub|Function|Property)\b|:\s*End\s+(Sub|Function|Property)\s*$)/i;
const PROCEDURE =
  /^\s*(?:(Public|Private|Friend|Global)\s+)?(?:Static\s+)?(?:(Sub|Function)|Property\s+(?:Get|Let|Set))\s+([^\s(]+)\s*(?:\(([^)]*)\))?/i;

export type ProcedurePlace = MacroProcedure & {
  readonly at: number;
  end: number;
  /** The last line of its heading. */
  readonly head: number;
  /** Whether its own end stands before the next procedure begins. */
  ends: boolean;
};

export function proceduresOf(code: string): { readonly procs: ProcedurePlace[]; readonly privateModule: boolean } {
  const procs: ProcedurePlace[] = [];
  let privateModule = false;
  let open: ProcedurePlace | null = null;
  for (const { text, at, to } of logicalLines(code)) {
    if (procs.length === 0 && PRIVATE_MODULE.test(text)) privateModule = true;
    const found = PROCEDURE.exec(text);
    if (found !== null) {
      const [, scope, word, name, values] = found;
      open = {
        name: name!,
        kind: word === undefined ? 'Property' : /^sub$/i.test(word) ? 'Sub' : 'Function',
        private: /^private$/i.test(scope ?? ''),
        takes: (values ?? '').trim() !== '',
        at,
        end: to,
        head: to,
        ends: false,
      };
      procs.push(open);
    }
    const end = PROCEDURE_END.exec(text);
    if (open === null || end === null || (end[1] ?? end[2]!).toLowerCase() !== open.kind.toLowerCase()) continue;
    open.end = to;
    open.ends = true;
    open = null;
  }
  return { procs, privateModule };
}
