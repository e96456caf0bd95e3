/**
 * What follows a moment on the page: a workbook shown, a sheet shown, a change made. Whoever brings a moment about runs
 * through its followers and knows none of them.
 */
import type { Feature, Followers } from './types.ts';

let followers: readonly Followers[] = [];

export function followWith(features: readonly Feature[]): void {
  followers = features.flatMap(feature => feature.follows ?? []);
}

type Moment = Exclude<keyof Followers, 'beforeCommand' | 'beforeLeaving'>;
type Given<Name extends Moment> = Parameters<NonNullable<Followers[Name]>>;

const runOf = <Name extends Moment>(follower: Followers, moment: Name) =>
  follower[moment] as ((...given: Given<Name>) => unknown) | undefined;

/** Runs a moment's followers one after another, without waiting for what they ask. */
export function tell<Name extends Moment>(moment: Name, ...given: Given<Name>): void {
  for (const follower of followers) runOf(follower, moment)?.(...given);
}

/** Runs a moment's followers, each waited for, until `goOn` says that what they follow has gone. */
export async function tellInTurn<Name extends Moment>(
  moment: Name,
  goOn: () => boolean,
  ...given: Given<Name>
): Promise<void> {
  for (const follower of followers) {
    if (!goOn()) return;
    await runOf(follower, moment)?.(...given);
  }
}

const allReady = (question: 'beforeCommand' | 'beforeLeaving') => async (): Promise<boolean> => {
  for (const follower of followers) if ((await follower[question]?.()) === false) return false;
  return true;
};

/** What is being typed goes in before a command. False when it was refused: the command stops there. */
export const readyForCommand = allReady('beforeCommand');

/** What is written in windows goes in before the workbook leaves the screen. False when it was refused: the workbook stays. */
export const readyToLeave = allReady('beforeLeaving');
