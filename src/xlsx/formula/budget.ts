/**
 * What working a formula out may cost. A workbook from anywhere can hold a formula that goes through a trillion cells or
 * fills the memory with letters, and there is one thread and one memory for everything. So each working out has a budget:
 * steps for its time, bytes for what it holds at once, and what runs out of either ends in a refusal. Both are counted,
 * never measured, so that a formula taken once is taken always, on every computer.
 *
 * Formulas are worked out one after another, so the budget of the one at hand is kept here and nobody has to hand it on:
 * lists are made and gone through in places that know no context. Outside a working out nothing is counted.
 */
import { Unsupported } from './unsupported.ts';

export type Budget = {
  /** A step is about a sixth of a microsecond: what a plain node takes, or one value of a list worked out. */
  left: number;
  /** Bytes that lists and texts made on the way may still take. */
  room: number;
  /** The least room there was, once much was taken. */
  least: number;
  /** How many steps now stand inside each other. */
  deep: number;
};

/** Between one and two seconds. */
const STEPS = 6_000_000;

const ROOM = 160_000_000;

/** Steps inside each other; at most about half the stack. */
const DEEPEST = 500;

/** What all formulas of one change may take together: about ten seconds. */
export const CHANGE_STEPS = 131_000_000;

/**
 * How much longer formulas may be read for a change than it may take itself. They are read once for all changes, and in the quiet
 * before the first one as a rule: so what a change may take hangs on nothing but the change.
 */
const READING = 3;

/** What a formula takes besides its own steps: to be found, put in order and compared. */
const EACH = 10;

/** So many bytes are gone before anybody has to clear the memory of them. */
const LIGHT = 1_000_000;

/** So many bytes more are cleared away in the time of a step: one formula hardly waits for that, hundreds do. */
const CLEARED = 16;

let now: Budget | null = null;

/** The budget of every working out in turn: a change may have a hundred thousand of them. */
const own: Budget = { left: 0, room: 0, least: 0, deep: 0 };

/** Steps that the change at hand may still take, all its formulas together; null outside one. */
let change: number | null = null;

/** Steps that may still go into reading formulas for it. */
let reading = 0;

/** Steps that went into working formulas out since the program began, and into reading them. */
let taken = 0;
let read = 0;

export const stepsTaken = (): number => taken;
export const stepsWithReading = (): number => taken + read;

// ---------------------------------------------------------------- one formula, one change

const WHOLE: Partial<Budget> = {};

/** Whether somebody's budget is being spent. */
export const isCounted = (): boolean => now !== null;

/** Works one formula out within its budget; inside another working out, within what is left of that. */
export function budgeted<T>(work: () => T, given: Partial<Budget> = WHOLE): T {
  if (now !== null) return work();
  if (change !== null && change < 0) throw new ChangeSpent();
  const left = given.left ?? STEPS;
  const room = given.room ?? ROOM;
  const light = Math.max(0, room - LIGHT);
  own.left = left;
  own.room = room;
  own.least = light;
  own.deep = 0;
  now = own;
  try {
    return work();
  } finally {
    now = null;
    const steps = left - own.left + EACH + (light - own.least) / CLEARED;
    taken += steps;
    if (change !== null) change -= steps;
  }
}

/** There is no time left for the formulas of a change. No refusal of any one of them: nobody keeps it as one. */
class ChangeSpent extends Error {
  /** The formulas are not even read yet: another time they may be. */
  readonly unread: boolean;

  constructor(unread = false) {
    super('formula: a change ran out of time with nobody to say so');
    this.name = 'ChangeSpent';
    this.unread = unread;
  }
}

/**
 * Works out many formulas as one piece of work: what a change reaches, the rules of a screen. Where they take more than
 * `steps`, the answer is that of `instead`, which is told whether it was reading them that took too long. Inside another such
 * work it is part of that.
 */
export function together<T>(work: () => T, instead: (unread: boolean) => T, steps = CHANGE_STEPS): T {
  if (change !== null) return work();
  change = steps;
  reading = READING * steps;
  try {
    return work();
  } catch (error) {
    if (error instanceof ChangeSpent) return instead(error.unread);
    throw error;
  } finally {
    change = null;
  }
}

/** There is no time left for more formulas. */
export const isOver = (): boolean => change !== null && change < 0;

/** The answer, or null once there is no time left for more formulas. */
export function whileTime<T>(work: () => T): T | null {
  if (isOver()) return null;
  try {
    return work();
  } catch (error) {
    if (error instanceof ChangeSpent) return null;
    throw error;
  }
}

// ---------------------------------------------------------------- what is charged

/** A working out that is over, which nobody who sets a refusal aside may go on with. */
export class Spent extends Unsupported {}

/** Takes steps off what the working out may still spend. */
export function spend(steps: number): void {
  if (now !== null && (now.left -= steps) < 0)
    throw new Spent('more steps than this app takes to work out one formula');
}

/** A step into a node; `leave` is its other end. */
export function enter(): void {
  const budget = now!;
  if (--budget.left < 0) spend(0);
  if (++budget.deep > DEEPEST) throw new Unsupported('more steps inside each other than this app follows');
}

export function leave(): void {
  now!.deep--;
}

/** Takes room for bytes that are about to be made. */
export function charge(bytes: number): void {
  if (now === null || (now.room -= bytes) >= now.least) return;
  if (now.room < 0) throw new Spent('more room than this app gives to one formula');
  now.least = now.room;
}

/** What a list takes: each row, and in it each value. */
export const listBytes = (height: number, width: number): number => height * (56 + 8 * width);

/** What it takes to learn of a formula what it says, a letter, and to file who reads an area. Each is done once a text. */
const LETTER = 9;
const FILED = 10;
/** To note that a formula reads another one's cell. */
const MET = 3;

function learn(steps: number): void {
  read += steps;
  if (change !== null && (reading -= steps) < 0) throw new ChangeSpent(true);
}

/** Counts a formula's text about to be read for the first time. */
export const learnText = (text: string): void => learn(LETTER * text.length);

/** Ends the change at hand at once where texts of so many letters are to be read for it and there is no time for all. */
export function expectTexts(letters: number): void {
  if (change !== null && reading < LETTER * letters) throw new ChangeSpent(true);
}

/** Counts areas about to be filed by who reads them. */
export const learnAreas = (count: number): void => learn(FILED * count);

/** Charges the change at hand for formulas found to read a cell: thousands may each read all the others. */
export function learnReaders(count: number): void {
  taken += MET * count;
  if (change !== null && (change -= MET * count) < 0) throw new ChangeSpent();
}

/** Charges a list before it is made. */
export function chargeList(height: number, width: number): void {
  spend(Math.ceil(height * (2 + width / 4)));
  charge(listBytes(height, width));
}

/** Letters handed on in a text cost nothing worth counting until there are many. */
const FREE_LETTERS = 64;

/** Charges a text just made. */
export function chargeText(text: string): void {
  charge(32 + 2 * text.length);
  readText(text);
}

/** Charges a text that is gone through letter by letter. */
export function readText(text: string): void {
  if (text.length > FREE_LETTERS) spend(text.length >> 5);
}

/** The room there is now: what is made from here on can be given back with `keepOnly`. */
export const roomNow = (): number => now?.room ?? 0;

/** Gives back the room taken since it was `before`, but for so many bytes that stay. */
export function keepOnly(before: number, bytes: number): void {
  if (now !== null) now.room = Math.max(now.room, before - bytes);
}
