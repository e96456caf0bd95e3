/** The workbook's names for cells: listed as Excel lists them, made, changed and taken away. */
import type { NamesView } from '../../../bridge/types.ts';
import { orNull } from '../../../xlsx/formula/unsupported.ts';
import { isOutOfSight, type NameWanted } from '../../../xlsx/rail/features/names.ts';
import { placeOfKey } from '../../../xlsx/read/sheetplaces.ts';
import { compareNames } from '../../../xlsx/tools/names.ts';
import { done, ended, railOf, readOnlyNo, refused } from '../steps.ts';
import type { SessionAnswer, SessionState } from '../types.ts';

function names(session: SessionState): NamesView {
  const rail = railOf(session);
  const opened = session.book.sheets.length;
  const sheets = rail
    .sheetsNow()
    .flatMap(({ key, name, type }) => (type === 'worksheet' ? [{ index: placeOfKey(key, opened), name }] : []));
  const shown = rail.namesNow().filter(name => !isOutOfSight(name));
  const why = session.readOnly ? readOnlyNo(session).why : rail.namesProblem();
  return {
    ok: true,
    names: (orNull(() => shown.toSorted(compareNames)) ?? shown).map(({ key, name, scope, text, comment, made }) => ({
      key: String(key),
      name,
      scope,
      sheet: sheets.find(({ index }) => index === scope)?.name ?? null,
      text: rail.nameShown(text),
      comment: comment ?? '',
      made,
    })),
    sheets,
    editable: why === null,
    why,
  };
}

export const namesMembers = {
  names,
  /** Makes a name for no key. The key stands by itself, where the journal finds it. */
  setName: (
    session: SessionState,
    key: string | null,
    wanted: Partial<NameWanted> | null,
  ): SessionAnswer<{ readonly named: string }> => {
    if (session.readOnly) return readOnlyNo(session);
    const { name = '', text = '', scope = -1, comment = '' } = wanted ?? {};
    const answer = railOf(session).setName(key ?? null, { name, text, scope, comment });
    return answer.ok ? done(session, { named: String(answer.key) }) : refused(answer.why);
  },
  removeName: (session: SessionState, key: string): SessionAnswer =>
    session.readOnly ? readOnlyNo(session) : ended(session, railOf(session).removeName(String(key ?? '')), {}),
};
