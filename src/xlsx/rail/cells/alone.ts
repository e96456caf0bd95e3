/** A typed formula that reads no cell, as typing it would write it into any cell of a workbook without formats. */
import { autoFormat } from '../../calc/broughtformat.ts';
import type { FormulaAlone } from '../../tools/textfilebook.ts';
import { calcNow } from '../frame.ts';
import type { RailState } from '../types/state.ts';
import { fromCalc } from '../words.ts';
import { unspelled } from './typing.ts';

/** `text` is as a file has it. Null for a formula that has to be typed into its cell. */
function writtenAlone(rail: RailState, text: string): FormulaAlone | null {
  const answer = calcNow(rail).calc.answerAlone(text);
  if (answer === null || 'why' in answer) return answer;
  const numFmtId = autoFormat(answer.tree, () => null);
  return unspelled(rail, numFmtId) ? null : { value: { kind: 'f', text, result: fromCalc(answer.value) }, numFmtId };
}

export const aloneMembers = { writtenAlone };
