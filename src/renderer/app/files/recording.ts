/** "Record what I do": one button begins and ends it. What is recorded, and whether it still is, the main process says. */
import { tipWithExcel } from '../../../bridge/actions.ts';
import { qor } from '../bridge.ts';
import { applied, readBook } from '../command.ts';
import { $ } from '../elements.ts';
import { readyForCommand } from '../followers.ts';
import { note, noteGoingOn } from '../note.ts';
import { state } from '../state.ts';
import type { Feature } from '../types.ts';

/** Whether it is said that the recording writes nothing any more. */
let ended = false;

/** Said until the recording is stopped: whoever types on would not see a sentence that goes with the next cell. */
function sayEnded(says: string | null): void {
  if (says === null && !ended) return;
  ended = says !== null;
  noteGoingOn(says);
}

/** Shows whether a macro is being recorded. */
function showRecording(name: string | null): void {
  if (name === null) sayEnded(null);
  const press = $('rb-record');
  press.ariaPressed = String(name !== null);
  press.textContent = name === null ? 'Record what I do' : 'Stop recording';
  press.title =
    name === null
      ? tipWithExcel("Write what you do next as a macro of this workbook's own", 'record-toggle')
      : `Stop recording ${name}, and keep it in this workbook`;
  if (state.book) state.book.recording = name;
}

async function begin(): Promise<void> {
  const started = await readBook(book => qor.startRecording(book, state.sheet ?? 0), 'That could not be recorded.');
  if (started === null) return;
  const { name } = started.recording;
  showRecording(name);
  note(`Recording ${name}: what you do now is written as a macro. Stop recording to keep it.`);
}

/** Keeps what was recorded; false where it could not be kept. Either way the recording is over. */
export async function keepRecording(): Promise<boolean> {
  const { book } = state;
  if (!book?.recording) return true;
  const kept = await applied(() => qor.stopRecording(book.bookId), 'The recording could not be kept.');
  if (state.book !== book) return false;
  showRecording(null);
  if (kept !== null) note(kept.says ?? 'Recording stopped.');
  return kept !== null;
}

async function toggle(): Promise<void> {
  if (state.book?.recording) {
    if (await readyForCommand()) await keepRecording();
  } else await begin();
}

export const recordingFeature: Feature = {
  actions: { 'record-toggle': toggle },
  follows: {
    bookShown: ({ recording = null }) => showRecording(recording),
    bookLeft: () => sayEnded(null),
    answered: ({ recording }) => {
      if (recording !== undefined) showRecording(recording);
    },
    changed: ({ recordingStopped }) => {
      if (recordingStopped) sayEnded(recordingStopped);
    },
  },
};
