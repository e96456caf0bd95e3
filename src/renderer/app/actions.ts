/**
 * The one door. Buttons, keys and the application menu all name an action and come through `act`; each action is carried
 * out in one place, by the module that gives it in its `actions`.
 */
import { ACTIONS, type ActionName, isOffered } from '../../bridge/actions.ts';
import { answers } from './bridge.ts';
import { say } from './elements.ts';
import { note } from './note.ts';
import { state } from './state.ts';
import type { ActionData, Carried, Feature } from './types.ts';

const carried = new Map<string, Carried>();
/** What runs before an item of a list: the list closes first. */
let closeList: () => void = () => {};

export function carryOut(features: readonly Feature[], closesList: () => void): void {
  closeList = closesList;
  for (const { actions = {} } of features) {
    for (const [name, carry] of Object.entries(actions)) {
      if (carried.has(name)) throw new Error(`actions: ${name} is carried out twice`);
      carried.set(name, carry);
    }
  }
}

/** Whether the page has the action and the main process answers what it needs; else no control shows it. */
export const offered = (name: string): boolean =>
  name in ACTIONS && carried.has(name) && isOffered(name as ActionName, answers);

const FAULT = 'This app went wrong while doing that. Look whether it was done before you go on.';

/** Resolves when the action's work is done. A name nobody carries out does nothing. */
export async function act(action: string, data: ActionData = {}): Promise<void> {
  if (data['fromList'] !== undefined) closeList();
  try {
    await carried.get(action)?.(data);
  } catch (error) {
    // Nobody who pressed Save may take silence for success.
    if (state.book === null) say('refusal', FAULT);
    else note(FAULT, { tone: 'refused' });
    throw error;
  }
}

/**
 * Takes the controls of a part of the page away that nobody could answer. They are marked, not hidden: what shows and hides
 * a control for its own reasons knows nothing of it.
 */
export function leaveOut(part: ParentNode): void {
  for (const control of part.querySelectorAll<HTMLElement>('[data-action]')) {
    const { action, list } = control.dataset;
    if (list === undefined && !offered(action!)) control.dataset['absent'] = '';
  }
}
