/** What the walks over pages and paper read of the page. The rules are those of index.ts. */
import { type PageReading, probe } from './index.ts';

export type PagesReading = PageReading & {
  readonly map: {
    readonly labels: readonly string[];
    readonly hand: number;
    readonly auto: number;
    /** What is drawn over the cells outside the pages, as the page computes it. */
    readonly outside: string | null;
    readonly zoom: number | null;
    readonly mode: string | null;
  };
  /** Null while the preview is closed. */
  readonly preview: {
    readonly count: string;
    /** The cell texts seen on the paper, and how far down each stands. */
    readonly texts: { readonly [text: string]: number };
    readonly inside: boolean;
    /** Its width over its height, to three places. */
    readonly shape: number | null;
    readonly before: boolean;
    /** The row numbers and column letters printed. */
    readonly headings: readonly string[];
    readonly said: string;
  } | null;
  /** How much the preview's stage holds. */
  readonly staged: number;
};

export const READ_PAGES = probe(`
  const pages = hook?.grid?.pagesDrawn() ?? { labels: [], hand: 0, auto: 0 };
  const out = grid.querySelector('.g-main .g-pages .g-pages-out');
  const stage = $('preview-stage');
  const paper = stage.querySelector('.cv-sheet-page');
  const box = element => element.getBoundingClientRect();
  const meets = (a, b) =>
    Math.min(a.right, b.right) - Math.max(a.left, b.left) > 0.5 &&
    Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top) > 0.5;
  /** A text past the page's edge, or outside its own part of the page, is cut off there. */
  const texts = {};
  for (const cell of paper?.querySelectorAll('.g-txt') ?? []) {
    const block = paper.querySelector('.g-host');
    const own = box(cell);
    if (meets(own, box(block)) && meets(own, box(cell.closest('.g-pane') ?? block))) texts[cell.textContent] = own.top;
  }
  const [on, room] = [paper && box(paper), box(stage)];
  return {
    ...common(),
    map: {
      ...pages,
      outside: out && style(out).fill,
      zoom: hook?.grid?.zoom() ?? null,
      mode: hook?.sheetView?.layout.mode ?? null,
    },
    preview: shown('preview') ? {
      count: text('preview-count'),
      texts,
      inside: on !== null && on.left > room.left && on.top > room.top && on.right < room.right && on.bottom < room.bottom,
      shape: on && Math.round(on.width / on.height * 1000) / 1000,
      before: !$('preview-back').disabled,
      headings: all('.g-head', stage).map(head => head.textContent),
      said: text('preview-note'),
    } : null,
    staged: stage.childElementCount,
  };
`);

export type PaperReading = {
  readonly note: string;
  readonly dirty: boolean | null;
  /** Newest first. */
  readonly changes: readonly string[];
  /** Null while the window is closed. */
  readonly window: {
    readonly tabs: readonly string[];
    readonly inside: boolean;
    /** The least height of its boxes, in pixels. */
    readonly least: number;
    /** What each box holds, by its id without "paper-", and the labels that name one. */
    readonly boxes: { readonly [id: string]: string };
    readonly labels: { readonly [id: string]: string };
    /** Boxes that cannot be changed, with what stands in them instead. */
    readonly off: { readonly [id: string]: string };
  } | null;
};

export const READ_PAPER = probe(`
  const boxes = all('input, select, textarea', $('paper-body'));
  const card = document.querySelector('#paper .modal-card').getBoundingClientRect();
  const by = (some, of) => Object.fromEntries(some.map(box => [box.id.replace('paper-', ''), of(box)]));
  return {
    note: note(),
    dirty: hook?.dirty ?? null,
    changes: (hook?.changes ?? []).map(({ what }) => what),
    window: shown('paper') ? {
      tabs: all('[role="tab"]', $('paper-tabs')).map(tab => tab.textContent),
      inside: card.left >= 0 && card.top >= 0 && card.right <= innerWidth && card.bottom <= innerHeight,
      least: Math.min(...boxes.filter(box => box.type !== 'checkbox').map(box => box.getBoundingClientRect().height)),
      boxes: by(boxes, box => box.type === 'checkbox' ? String(box.checked) : box.value),
      labels: by(boxes.filter(box => box.labels?.length), box => box.labels[0].textContent),
      off: by(boxes.filter(box => box.disabled), box => box.placeholder),
    } : null,
  };
`);
