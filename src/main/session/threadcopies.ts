/**
 * Conversations that go along with cells copied whole: each with ids of its own, in a box where it goes. None is put over
 * another, which would be lost unseen.
 */
import { randomUUID } from 'node:crypto';
import { newId } from '../../xlsx/tools/threads.ts';
import { fromOutside } from './calls.ts';
import { type GoesAlong, NOTHING_ALONG, threadsInTheWay } from './copies.ts';
import { boxesOn } from './notebox.ts';
import { isOnce, standingOn } from './notecopies.ts';
import { railOf, refused } from './steps.ts';
import type { Refusal, SessionState } from './types.ts';

type Places = Parameters<typeof standingOn>;

/** Works out the conversations of cells copied onto others, or why they cannot go along: asked before the cells go in. */
export function threadsCopied(session: SessionState, from: Places[0], to: Places[1]): GoesAlong | Refusal {
  const rail = railOf(session);
  const over = threadsInTheWay(session, null, to, 'Copying cells', ': paste the values only');
  if (over) return refused(over);
  const copied = standingOn(from, to, rail.threadsNow(from.key));
  const [first] = copied;
  if (!first) return NOTHING_ALONG;
  const problem = rail.threadsProblem(to.key);
  if (problem) return refused(problem);
  if (!isOnce(rail, from, to)) {
    return refused(
      `${first.one.ref} has a comment. Pasting cells with comments more than once over is not built yet: paste them once.`,
    );
  }
  const boxAt = boxesOn(session, to.key);
  const plan = copied.flatMap(({ one, row, col }) => {
    const box = boxAt(row, col);
    return box === null ? [] : { ref: one.ref, row, col, box };
  });
  if (plan.length < copied.length) {
    return refused("Where a copied comment's box would go could not be worked out, so nothing is pasted.");
  }
  const idOf = (): string => fromOutside(session, () => newId(randomUUID));
  return {
    ok: true,
    any: true,
    put: group => {
      for (const { ref, ...place } of plan) rail.carryThread(from.key, ref, { key: to.key, ...place }, idOf, group);
    },
  };
}
