/**
 * Names that stand for cells of a sheet about to be deleted, where nothing works with them: they stay, and what they read on
 * that sheet is the error that Excel writes for it.
 */
import { parseFormula } from '../../formula/references.ts';
import { readProject } from '../../macro/project.ts';
import { placeOfKey } from '../../read/sheetplaces.ts';
import { withoutReferences } from '../../write/refshift.ts';
import { naming } from '../../write/shiftgate.ts';
import { projectNow } from '../features/code.ts';
import { namesMoved } from '../features/names.ts';
import { sheetsNow, targetOf } from '../identity.ts';
import { namesRead } from '../namereaders.ts';
import type { SheetKey } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';

/** Each with what it stands for once the sheet is gone. A sheet's own names go with it. */
export function namesLost(rail: RailState, key: SheetKey): ReturnType<typeof namesMoved> {
  const isOn = naming(targetOf(rail, key).name);
  const own = placeOfKey(key, rail.book.sheets.length);
  const lost = namesMoved(rail, text => withoutReferences(text, isOn)).filter(({ name }) => name.scope !== own);
  if (lost.length === 0) return [];
  const isUsed = namesUsed(rail);
  return lost.filter(({ name }) => !isUsed(name.name));
}

/** Whether anything at all says a name: what works with it, another name, a link or a macro. */
function namesUsed(rail: RailState): (name: string) => boolean {
  const isRead = namesRead(rail);
  const links = sheetsNow(rail).flatMap(({ part, type }) =>
    part === null || type !== 'worksheet'
      ? []
      : rail.ask.linksNow(rail, part).flatMap(({ location }) => location ?? []),
  );
  const said = new Set(
    [...rail.ask.namesNow(rail).map(({ text }) => text), ...links].flatMap(text =>
      parseFormula(text).names.map(({ name }) => name.toLowerCase()),
    ),
  );
  const macros = macroText(rail);
  return name => {
    const small = name.toLowerCase();
    return isRead(name) || said.has(small) || macros === null || macros.includes(small);
  };
}

/** The code of all macros in small letters; null where it cannot be read, and may say any name. */
function macroText(rail: RailState): string | null {
  const bytes = projectNow(rail);
  if (bytes === null) return '';
  const project = readProject(bytes);
  if (!project.ok || project.locked) return null;
  return project.modules
    .map(({ code }) => code)
    .join('\n')
    .toLowerCase();
}
