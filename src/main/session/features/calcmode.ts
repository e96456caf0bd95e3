/** What holds for the workbook as a whole: how it works things out. */
import { KINDS } from '../../../xlsx/tools/textfile.ts';
import { ended, railOf, readOnlyNo, refused } from '../steps.ts';
import type { SessionAnswer, SessionState } from '../types.ts';

export const bookMembers = (session: SessionState) => ({
  /** By hand, or as a person goes. */
  setCalcMode: (manual: boolean): SessionAnswer => {
    if (session.readOnly) return readOnlyNo(session);
    const kind = session.textKind === null ? undefined : KINDS.get(session.textKind);
    if (kind !== undefined) {
      return refused(`${kind.words} keeps no way of working things out. Save it as a workbook to keep one.`);
    }
    return ended(session, railOf(session).setCalcMode(manual), {});
  },
});
