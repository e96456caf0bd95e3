/** The Comment window: the conversation on the first chosen cell. It stays open from one change to the next. */
import type { ThreadView } from '../../bridge/types.ts';
import { qor } from '../app/bridge.ts';
import { type Chosen, readCells } from '../app/command.ts';
import { $, button, el } from '../app/elements.ts';
import { linesBox } from '../app/inputs.ts';
import type { Feature } from '../app/types.ts';
import { firstCell } from './notes.ts';
import { field, press, words } from './parts.ts';
import { pageWindow } from './window.ts';

type Thread = NonNullable<ThreadView['thread']>;
type Message = Thread['messages'][number];

type Form = Pick<ThreadView, 'thread' | 'author' | 'why'> & {
  readonly chosen: Chosen;
  readonly cell: string;
  /** The message whose words are being changed. */
  readonly editing: string | null;
  /** The reply begun, kept while another message is changed or taken away. */
  readonly reply: string;
};

const editedIn = ({ thread, editing }: Form): Message | null =>
  thread?.messages.find(({ id }) => id === editing) ?? null;

const written = (): string => $<HTMLTextAreaElement>('threader-words').value;
const replyIn = (form: Form): string => (editedIn(form) ? form.reply : written());

function messageRow({ id, author, own, when, words: said }: Message, isFirst: boolean, changes: boolean): HTMLElement {
  const [row, head] = [el('div', 'cv-thread-row'), el('div', 'cv-thread-head')];
  row.role = 'listitem';
  row.dataset['id'] = id;
  head.append(el('span', 'cv-thread-who', author || 'Someone'), el('span', 'cv-thread-when', when));
  if (changes) {
    const away = isFirst ? 'Take the conversation away' : 'Take away';
    if (own) head.append(button('Change', 'comment-change', { id }, 'btn btn-quiet btn-sm'));
    head.append(button(away, 'comment-delete', { id }, 'btn btn-quiet btn-sm'));
  }
  row.append(head, el('div', 'cv-thread-words', said));
  return row;
}

const threader = pageWindow<Form>({
  id: 'threader',
  heading: ['threader-head', 'Comment'],
  about: 'sheet',
  width: 'wide',
  why: 'threader-why',
  said: 'threader-said',
  make: () => {
    const list = el('div', 'cv-thread');
    list.id = 'threader-list';
    list.role = 'list';
    list.ariaLabel = 'The conversation on this cell';
    // So that the arrow keys go through a long one.
    list.tabIndex = 0;
    return {
      body: [words('', 'threader-cell'), list, field('', linesBox('threader-words', 3), 'threader-label')],
      aside: [press('', 'comment-resolve', 'threader-resolve')],
      close: press('Close', 'window-close', 'threader-close'),
      main: press('', 'comment-post', 'threader-post'),
    };
  },
  draw: form => {
    const { cell, thread, author, why } = form;
    const edited = editedIn(form);
    $('threader-cell').textContent = thread
      ? `The conversation on ${cell}${thread.done ? ', resolved' : ''}.`
      : `A conversation on ${cell}${author ? `, by ${author}` : ''}.`;
    const list = $('threader-list');
    list.hidden = thread === null;
    list.replaceChildren(...(thread?.messages ?? []).map((one, at) => messageRow(one, at === 0, why === null)));
    const [label, action] = edited
      ? ['Its words', 'Keep the change']
      : thread
        ? ['Reply', 'Reply']
        : ['Words', 'Start the conversation'];
    $('threader-label').textContent = label;
    $('threader-post').textContent = action;
    const box = $<HTMLTextAreaElement>('threader-words');
    box.value = edited?.words ?? '';
    const isOver = thread?.done === true && edited === null;
    box.disabled = isOver;
    $<HTMLButtonElement>('threader-post').disabled = isOver;
    $('threader-resolve').hidden = thread === null;
    $('threader-resolve').textContent = thread?.done ? 'Open it again' : 'Resolve';
  },
  written: form => {
    const { chosen, cell, reply } = form;
    const edited = editedIn(form);
    const isChanged = edited !== null && written().trim() !== '' && written() !== edited.words;
    const into = { window: 'comment', of: isChanged ? edited.id : '', reply: isChanged ? reply : '' } as const;
    return { book: chosen.book, sheet: chosen.sheet, cell, text: isChanged ? written() : replyIn(form), into };
  },
  lines: ({ cell, editing }) => `${cell} ${editing ?? ''}`,
  closed: () => $('threader-list').replaceChildren(),
});

function show(form: Form): void {
  threader.open(form, form.why);
  if (form.editing === null && form.reply !== '') threader.writeOn('threader-words', form.reply);
  // The newest is what a person comes for.
  const list = $('threader-list');
  const edited = form.editing && [...list.children].find(row => (row as HTMLElement).dataset['id'] === form.editing);
  if (edited) edited.scrollIntoView({ block: 'nearest' });
  else list.scrollTop = list.scrollHeight;
}

async function open(begun: Pick<Form, 'editing' | 'reply'> = { editing: null, reply: '' }): Promise<void> {
  const found = await readCells(chosen => qor.threadAt(chosen.book, chosen.sheet, firstCell(chosen)));
  if (!found) return;
  const { chosen, thread, author, why } = found;
  show({ chosen, cell: firstCell(chosen), thread, author, why, ...begun });
}

type Asked = (book: Chosen['book'], sheet: number, cell: string, form: Form) => ReturnType<typeof qor.comment>;

type Left = {
  /** Nothing is left of the conversation. */
  readonly closes?: boolean;
  /** The reply that was begun is the one just made. */
  readonly replied?: boolean;
};

/** Makes a change and shows the conversation as it is now; false when the window has to stay as it was. */
async function change(ask: Asked, { closes = false, replied = false }: Left = {}): Promise<boolean> {
  const form = threader.form();
  if (form === null) return false;
  const { chosen, cell } = form;
  const { book, sheet } = chosen;
  if (!(await threader.change(() => ask(book, sheet, cell, form)))) return false;
  if (closes) {
    threader.close();
    return true;
  }
  const now = await threader.once(() => qor.threadAt(book, sheet, cell).catch(() => null));
  if (threader.form() !== form) return false;
  if (now?.ok) {
    const reply = replied ? '' : replyIn(form);
    show({ ...form, thread: now.thread, author: now.author, why: now.why, editing: null, reply });
  } else threader.close();
  return true;
}

function post(): Promise<boolean> {
  const form = threader.form();
  const edited = form && editedIn(form);
  if (edited) return change((book, sheet, cell) => qor.commentEdit(book, sheet, cell, edited.id, written()));
  return change((book, sheet, cell) => qor.comment(book, sheet, cell, written()), { replied: true });
}

/** Posts words written and not yet posted; false when they were refused. */
async function postAll(): Promise<boolean> {
  const isUnposted = () => {
    const form = threader.form();
    return form !== null && written().trim() !== '' && written() !== editedIn(form)?.words;
  };
  while (isUnposted()) if (!(await post())) return false;
  return true;
}

/** Resolves the conversation, or opens it again. Words not yet posted are part of what is resolved. */
async function resolve(): Promise<void> {
  if (!(await postAll())) return;
  await change((book, sheet, cell, { thread }) => qor.commentResolve(book, sheet, cell, thread?.done !== true));
}

export const threadsFeature: Feature = {
  windows: [threader],
  follows: {
    beforeLeaving: postAll,
    writtenOn: async (words, { window, of, reply }) => {
      if (window !== 'comment') return;
      await open({ editing: of || null, reply });
      if (threader.form() !== null) threader.writeOn('threader-words', words);
    },
  },
  actions: {
    'comment-open': () => open(),
    'comment-post': async () => {
      await post();
    },
    'comment-change': ({ id }) => {
      const form = threader.form();
      if (form) show({ ...form, editing: String(id), reply: replyIn(form) });
    },
    'comment-delete': async ({ id }) => {
      const closes = threader.form()?.thread?.messages[0]?.id === id;
      await change((book, sheet, cell) => qor.commentDelete(book, sheet, cell, String(id)), { closes });
    },
    'comment-resolve': resolve,
  },
};
