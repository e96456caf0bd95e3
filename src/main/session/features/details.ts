/** The workbook's details: the texts that its parts have now, and each one changed a change of its own. */
import type { DetailsView } from '../../../bridge/types.ts';
import { APP, CORE, detailPart, FIELDS, partsProblem, readDetails } from '../../../xlsx/read/details.ts';
import { partText } from '../../../xlsx/read/parts.ts';
import type { DetailKey } from '../../../xlsx/read/types.ts';
import { done, railOf, readOnlyNo, refused } from '../steps.ts';
import type { SessionAnswer, SessionState } from '../types.ts';

const KEYS = Object.keys(FIELDS) as readonly DetailKey[];

function details(session: SessionState): DetailsView {
  const { pkg } = session.prep.book;
  const [core = null, app = null] = ([CORE, APP] as const)
    .map(part => detailPart(pkg, part))
    .map(part => (pkg.has(part) ? partText(pkg, part) : null));
  const why = session.readOnly ? readOnlyNo(session).why : partsProblem(core, app, KEYS);
  const fields = KEYS.map(key => ({ key, words: FIELDS[key].words }));
  return { ok: true, details: readDetails(core, app), fields, editable: why === null, why };
}

/** All of them, or none. */
function setDetails(session: SessionState, changes: unknown): SessionAnswer {
  if (session.readOnly) return readOnlyNo(session);
  const asked = typeof changes === 'object' && changes !== null ? Object.entries(changes) : [];
  if (asked.length === 0) return refused('Nothing about the workbook was changed.');
  const rail = railOf(session);
  const before = rail.copy();
  for (const [field, value] of asked) {
    const answer = rail.setDetail(field, String(value ?? ''));
    if (answer.ok) continue;
    rail.putBack(before);
    return refused(answer.why);
  }
  return done(session, {});
}

export const detailsMembers = { details, setDetails };
