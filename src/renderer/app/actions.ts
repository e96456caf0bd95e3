/**
 * The one door. Buttons, keys and the application menu all name an action and come through `act`; each action is carried
 * out in one place, by the module that gives it in its `actions`.
 */
import { waitedFor } from './bridge.ts';
import { sheetComing } from './current.ts';
import { noteAbove, refuse } from './note.ts';
import { state } from './state.ts';
import type { ActionData, Carried, Feature } from './types.ts';

const carried = new Map<string, Carried>();
/** Actions that need no sheet. */
const anytime = new Set<string>();
/** What runs before an item of a list: the list closes first. */
let closeList: () => void = () => {};

export function carryOut(features: readonly Feature[], closesList: () => void): void {
  closeList = closesList;
  for (const { actions = {}, anytime: isFree } of features) {
    for (const [name, carry] of Object.entries(actions)) {
      if (isFree) anytime.add(name);
      if (carried.has(name)) throw new Error(`actions: ${name} is carried out twice`);
      carried.set(name, carry);
    }
  }
}

const FAULT = 'This app went wrong while doing that. Look whether it was done before you go on.';

let underWay = 0;

/** How many actions are being carried out. */
export const acting = (): number => underWay;

/** Resolves when the action's work is done, and what is pressed next waits for that. A name nobody carries out does nothing. */
export const act = (action: string, data: ActionData = {}): Promise<void> => waitedFor(carry(action, data));

async function carry(action: string, data: ActionData): Promise<void> {
  if (data['fromList'] !== undefined) closeList();
  underWay++;
  try {
    while (sheetComing() !== null && !anytime.has(action)) await sheetComing();
    await carried.get(action)?.(data);
  } catch (error) {
    // Nobody who pressed Save may take silence for success.
    if (state.book === null) noteAbove(FAULT);
    else refuse(FAULT);
    throw error;
  } finally {
    underWay--;
  }
}
