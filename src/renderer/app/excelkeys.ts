/**
 * Keys that hands know from Excel, for what stands elsewhere on the page: number formats, lines round a block, today's date
 * and the time of day.
 */
import { formatSelection } from './formatbar.ts';
import { gridFocused } from './sheetgrid.ts';
import { state } from './state.ts';
import type { Feature } from './types.ts';
import { editRequested } from './typing.ts';
import { isTypingBox } from './typingbox.ts';

/** By where the key is, since its sign is another on every keyboard. */
const FORMATS: ReadonlyMap<string, number> = new Map([
  ['Backquote', 0],
  ['Digit1', 4],
  ['Digit2', 18],
  ['Digit3', 15],
  ['Digit4', 8],
  ['Digit5', 9],
  ['Digit6', 11],
]);

const two = (value: number): string => String(value).padStart(2, '0');

/** In a form that is read alike whatever order the computer writes dates in. */
function stamp(withTime: boolean): string {
  const now = new Date();
  return withTime
    ? `${now.getHours()}:${two(now.getMinutes())}`
    : `${now.getFullYear()}-${two(now.getMonth() + 1)}-${two(now.getDate())}`;
}

function type(text: string): void {
  if (isTypingBox(document.activeElement)) document.execCommand('insertText', false, text);
  else void editRequested({ kind: 'type', text });
}

export const excelKeysFeature: Feature = {
  wholeKey: event => {
    const { key, code, ctrlKey, altKey, shiftKey } = event;
    const typing = isTypingBox(document.activeElement);
    if (!ctrlKey || altKey || state.sheetView === null || !(typing || gridFocused())) return false;
    const format = FORMATS.get(code);
    if (key === ';' || key === ':') type(stamp(shiftKey));
    else if (typing || !shiftKey) return false;
    else if (format !== undefined) void formatSelection('numFmt', format);
    else if (code === 'Digit7') void formatSelection('border', 'outline:thin:auto');
    else if (key === '_') void formatSelection('border', 'none::');
    else return false;
    event.preventDefault();
    return true;
  },
};
