/** Renames a name that is used: as in Excel, whatever reads it says the new one, all in one change. */
import { EVERY_CELL } from '../../read/areas.ts';
import { renameTables } from '../../write/tablenames.ts';
import { cellRef } from '../areas.ts';
import { CellChecks } from '../cells/cellchecks.ts';
import { Members } from '../cells/led.ts';
import { formulaCells } from '../cells/moved.ts';
import { sheetNameSaid } from '../identity.ts';
import { callsName, readBeside } from '../namereaders.ts';
import { nextId } from '../state.ts';
import type { RailState } from '../types/state.ts';
import { sheetRef } from '../words.ts';
import { putFollowing } from './followers.ts';

/** More formulas are not written anew for a name. */
const MOST_FORMULAS = 5000;

/** Rewrites what reads a name, which has its new one already. Answers what cannot be, in a sentence, or null. */
export function renameUses(rail: RailState, was: string, now: string): string | null {
  const names = new Map([[was.toUpperCase(), now]]);
  const old = new Set([was.toLowerCase()]);
  const called = (text: string): string => renameTables(text, names, { called: true });
  const using = [
    ...formulaCells(rail, { says: text => text.toLowerCase().includes(was.toLowerCase()) && callsName(text, old) }),
  ];
  if (using.length > MOST_FORMULAS) return `More than 5,000 formulas use ${was}, so it keeps its name.`;
  const group = nextId(rail);
  const members = new Members(rail, group);
  for (const [on, cells] of Map.groupBy(using, ({ sheet }) => sheet)) {
    const checks = new CellChecks(rail, on, EVERY_CELL, { rules: false, lockedCell: false });
    for (const { row, col, value } of cells) {
      const text = called(value.text);
      const made = checks.entry(row, col, { copied: { ...value, text } });
      if (!made.ok) return made.why;
      if (callsName(text, old)) {
        const where = `${sheetRef(sheetNameSaid(rail, on))}!${cellRef(row, col)}`;
        return `The formula in ${where} uses ${was} in a way that could not be written anew. Change it first.`;
      }
      members.value(made, null);
    }
    const reached = checks.reached();
    if (reached) return reached;
  }
  members.put();
  putFollowing(rail, { follow: () => called, ofColumn: called }, group);
  const beside = readBeside(rail, old);
  return beside && `${was} is read by ${beside}, which would not know its new name. So it keeps the one it has.`;
}
