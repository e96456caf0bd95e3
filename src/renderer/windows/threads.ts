/** The Comment window: the conversation on the first chosen cell. It stays open from one change to the next. */
import type { ThreadView } from '../../bridge/types.ts';
import { qor } from '../app/bridge.ts';
import { type Chosen, read } from '../app/command.ts';
import { $, button, el } from '../app/elements.ts';
import { linesBox } from '../app/inputs.ts';
import type { Feature } from '../app/types.ts';
import { firstCell } from './notes.ts';
import { field, press, words } from './parts.ts';
import { pageWindow } from './window.ts';

type Thread = NonNullable<ThreadView['thread']>;
type Message = Thread['messages'][number];

type Held = Pick<ThreadView, 'thread' | 'author' | 'why'> & {
  readonly chosen: Chosen;
  readonly cell: string;
  /** The message whose words are being changed. */
  readonly editing: string | null;
};

const editedIn = ({ thread, editing }: Held): Message | null =>
  thread?.messages.find(({ id }) => id === editing) ?? null;

function messageRow({ id, author, when, words: said }: Message, isFirst: boolean, changes: boolean): HTMLElement {
  const [row, head] = [el('div', 'cv-thread-row'), el('div', 'cv-thread-head')];
  row.role = 'listitem';
  row.dataset['id'] = id;
  head.append(el('span', 'cv-thread-who', author || 'Someone'), el('span', 'cv-thread-when', when));
  if (changes) {
    const away = isFirst ? 'Take the conversation away' : 'Take away';
    head.append(
      button('Change', 'comment-change', { id }, 'btn btn-quiet btn-sm'),
      button(away, 'comment-delete', { id }, 'btn btn-quiet btn-sm'),
    );
  }
  row.append(head, el('div', 'cv-thread-words', said));
  return row;
}

const threader = pageWindow<Held>({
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
      close: press('Close', 'comment-close', 'threader-close'),
      main: press('', 'comment-post', 'threader-post'),
    };
  },
  draw: held => {
    const { cell, thread, author, why } = held;
    const edited = editedIn(held);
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
  closed: () => $('threader-list').replaceChildren(),
});

function show(held: Held): void {
  threader.open(held, held.why);
  // The newest is what a person comes for.
  const list = $('threader-list');
  const edited = held.editing && [...list.children].find(row => (row as HTMLElement).dataset['id'] === held.editing);
  if (edited) edited.scrollIntoView({ block: 'nearest' });
  else list.scrollTop = list.scrollHeight;
}

async function open(): Promise<void> {
  const found = await read(chosen => qor.threadAt(chosen.book, chosen.sheet, firstCell(chosen)));
  if (!found) return;
  const { chosen, thread, author, why } = found;
  show({ chosen, cell: firstCell(chosen), thread, author, why, editing: null });
}

type Asked = (book: Chosen['book'], sheet: number, cell: string, held: Held) => ReturnType<typeof qor.comment>;

/** Makes a change and shows the conversation as it is now; `closes` where nothing is left of it. */
async function change(ask: Asked, closes = false): Promise<void> {
  const held = threader.held();
  if (held === null) return;
  const { chosen, cell } = held;
  const { book, sheet } = chosen;
  if (!(await threader.change(() => ask(book, sheet, cell, held)))) return;
  if (closes) {
    threader.close();
    return;
  }
  const now = await threader.once(() => qor.threadAt(book, sheet, cell).catch(() => null));
  if (threader.held() !== held) return;
  if (now?.ok) show({ ...held, thread: now.thread, author: now.author, why: now.why, editing: null });
  else threader.close();
}

const post = () =>
  change((book, sheet, cell, held) => {
    const { value } = $<HTMLTextAreaElement>('threader-words');
    const edited = editedIn(held);
    return edited ? qor.commentEdit(book, sheet, cell, edited.id, value) : qor.comment(book, sheet, cell, value);
  });

export const threadsFeature: Feature = {
  windows: [threader],
  actions: {
    'comment-open': open,
    'comment-post': post,
    'comment-change': ({ id }) => {
      const held = threader.held();
      if (held) show({ ...held, editing: String(id) });
    },
    'comment-delete': ({ id }) =>
      change(
        (book, sheet, cell) => qor.commentDelete(book, sheet, cell, String(id)),
        threader.held()?.thread?.messages[0]?.id === id,
      ),
    'comment-resolve': () =>
      change((book, sheet, cell, { thread }) => qor.commentResolve(book, sheet, cell, thread?.done !== true)),
    'comment-close': threader.close,
  },
};
