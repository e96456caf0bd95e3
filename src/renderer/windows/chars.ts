/**
 * Characters that no keyboard has: picked from everyday ones or given by their code, and put where the caret is. The window
 * changes nothing by itself; what it puts in is part of the typing.
 */
import { arrowKeys } from '../app/arrows.ts';
import { cellsChosen } from '../app/command.ts';
import { $, button, el } from '../app/elements.ts';
import { readyForCommand } from '../app/followers.ts';
import { textBox } from '../app/inputs.ts';
import { gridOf } from '../app/sheetgrid.ts';
import { state } from '../app/state.ts';
import type { Feature } from '../app/types.ts';
import { editRequested } from '../app/typing/typing.ts';
import { typeInto, typingBox } from '../app/typing/typingbox.ts';
import { field, press, words } from './parts.ts';
import { pageWindow } from './window.ts';

type Group = readonly [name: string, characters: readonly (readonly [code: number, name: string])[]];

const CHARACTERS: readonly Group[] = [
  [
    'Money',
    [
      [0xa3, 'Pound'],
      [0x20ac, 'Euro'],
      [0x24, 'Dollar'],
      [0xa5, 'Yen'],
      [0xa2, 'Cent'],
      [0x20b9, 'Rupee'],
    ],
  ],
  [
    'Marks',
    [
      [0xa9, 'Copyright'],
      [0xae, 'Registered'],
      [0x2122, 'Trade mark'],
      [0xa7, 'Section'],
      [0xb6, 'Paragraph'],
      [0x2020, 'Dagger'],
      [0x2022, 'Bullet'],
      [0x2026, 'Three dots'],
      [0xb0, 'Degree'],
    ],
  ],
  [
    'Dashes and quotes',
    [
      [0x2013, 'Short dash'],
      [0x2014, 'Long dash'],
      [0xa0, 'A space that does not break'],
      [0x2018, 'Opening single quote'],
      [0x2019, 'Closing single quote'],
      [0x201c, 'Opening double quote'],
      [0x201d, 'Closing double quote'],
      [0xab, 'Opening angle quotes'],
      [0xbb, 'Closing angle quotes'],
    ],
  ],
  [
    'Sums',
    [
      [0xb1, 'Plus or minus'],
      [0xd7, 'Times'],
      [0xf7, 'Divided by'],
      [0x2260, 'Not equal to'],
      [0x2248, 'About equal to'],
      [0x2264, 'At most'],
      [0x2265, 'At least'],
      [0x221e, 'For ever'],
      [0x221a, 'Root'],
      [0x2211, 'Sum'],
      [0x2030, 'Per thousand'],
    ],
  ],
  [
    'Fractions and powers',
    [
      [0xbd, 'A half'],
      [0xbc, 'A quarter'],
      [0xbe, 'Three quarters'],
      [0x2153, 'A third'],
      [0x2154, 'Two thirds'],
      [0xb9, 'To the first'],
      [0xb2, 'Squared'],
      [0xb3, 'Cubed'],
    ],
  ],
  [
    'Arrows',
    [
      [0x2190, 'Left'],
      [0x2191, 'Up'],
      [0x2192, 'Right'],
      [0x2193, 'Down'],
      [0x2194, 'Left and right'],
      [0x2195, 'Up and down'],
    ],
  ],
  [
    'Ticks and stars',
    [
      [0x2713, 'Tick'],
      [0x2714, 'Heavy tick'],
      [0x2717, 'Cross'],
      [0x2718, 'Heavy cross'],
      [0x2610, 'Empty box'],
      [0x2611, 'Ticked box'],
      [0x2605, 'Star'],
      [0x2606, 'Open star'],
    ],
  ],
  [
    'Greek',
    [
      [0x3b1, 'Alpha'],
      [0x3b2, 'Beta'],
      [0x3b3, 'Gamma'],
      [0x3b4, 'Delta'],
      [0x3c0, 'Pi'],
      [0x3c3, 'Sigma'],
      [0xb5, 'Micro'],
      [0x394, 'Capital delta'],
      [0x3a9, 'Omega'],
    ],
  ],
];

/** What a button shows for a character that nobody would see. */
const SEEN: ReadonlyMap<string, string> = new Map([['\u00a0', '\u237d']]);

/** The character of a code in hexadecimal; null for one that a cell's words cannot hold. */
export function charOfCode(text: string): string | null {
  const digits = /^(?:u\+|0x)?([0-9a-f]{1,6})$/i.exec(text.trim())?.[1];
  if (digits === undefined) return null;
  const code = Number.parseInt(digits, 16);
  const isControl = code < 0x20 || (code >= 0x7f && code <= 0x9f);
  const isNone = (code >= 0xfdd0 && code <= 0xfdef) || (code & 0xfffe) === 0xfffe;
  const isHalf = code >= 0xd800 && code <= 0xdfff;
  return isControl || isNone || isHalf || code > 0x10ffff ? null : String.fromCodePoint(code);
}

type Form = {
  readonly cell: string;
  /** Where the character goes in what is being typed; null while nothing is. */
  readonly typed: { readonly box: HTMLTextAreaElement; readonly start: number; readonly end: number } | null;
};

function groupRow([name, characters]: Group): HTMLElement {
  const [row, label, buttons] = [
    el('div', 'cv-chars-group'),
    el('span', 'cv-chars-name', name),
    el('div', 'cv-buttons'),
  ];
  row.role = 'group';
  row.ariaLabel = name;
  for (const [code, called] of characters) {
    const char = String.fromCodePoint(code);
    const one = button(SEEN.get(char) ?? char, 'chars-put', { char }, 'cv-char');
    one.title = called;
    one.ariaLabel = called;
    buttons.append(one);
  }
  row.append(label, buttons);
  return row;
}

const chars = pageWindow<Form>({
  id: 'chars',
  heading: ['chars-head', 'Character'],
  about: 'sheet',
  width: 'wide',
  said: 'chars-said',
  make: () => {
    const list = el('div', 'cv-chars');
    list.id = 'chars-list';
    arrowKeys(list);
    const code = textBox('chars-code', '', '00A9');
    code.maxLength = 8;
    list.append(...CHARACTERS.map(groupRow));
    return {
      body: [words('', 'chars-what'), list, field('Or its code, in hex', code)],
      close: press('Close', 'window-close', 'chars-close'),
      main: press('Put that one in', 'chars-code-put', 'chars-put'),
    };
  },
  first: () => $('chars-list').querySelector('button'),
  draw: ({ cell, typed }) => {
    $('chars-what').textContent = `Into ${cell}, ${typed ? 'where you are typing' : 'after what it holds'}.`;
    $<HTMLInputElement>('chars-code').value = '';
  },
});

async function open(): Promise<void> {
  if (state.book === null || state.sheetView === null) return;
  // What is on its way into the cell is no longer being typed.
  if (state.editing?.committing && !(await readyForCommand())) return;
  const { editing, sheetView } = state;
  if (sheetView === null || (editing === null && !cellsChosen())) return;
  const box = typingBox();
  const typed = editing && { box, start: box.selectionStart, end: box.selectionEnd };
  chars.open({ cell: editing?.ref ?? gridOf().selected().ref, typed });
}

async function put(char: string): Promise<void> {
  const form = chars.form();
  if (form === null || char === '') return;
  chars.close();
  if (state.editing === null) await editRequested({ kind: 'edit' });
  if (state.editing === null) return;
  const box = typingBox();
  const { start, end } = form.typed?.box === box ? form.typed : { start: box.value.length, end: box.value.length };
  typeInto(box, char, start, end);
}

function putOfCode(): Promise<void> | void {
  const char = charOfCode($<HTMLInputElement>('chars-code').value);
  if (char !== null) return put(char);
  chars.refuse('That is not a character this app puts in: its code in hex, as 00A9 is ©.', 'chars-code');
}

export const charsFeature: Feature = {
  windows: [chars],
  actions: {
    'chars-open': open,
    'chars-put': ({ char }) => put(String(char ?? '')),
    'chars-code-put': putOfCode,
  },
};
