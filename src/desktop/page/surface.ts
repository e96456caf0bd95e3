// The layer's own ground in a document: a closed shadow tree above all else in it. The one in the page is made in a world of
// its own, so that the page's scripts do not see it.
//
// Like every function of this folder that runs in the window, each one stands on its own: it is sent there as text.

export interface Surface<Message> {
  /** The element of the page's document that carries the shadow tree: all the page ever sees. */
  readonly host: HTMLElement;
  readonly root: ShadowRoot;
  readonly tell: (message: Message) => void;
  readonly make: <Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    className: string,
    ...content: (Node | string)[]
  ) => HTMLElementTagNameMap[Tag];
}

export function makeSurface<Message>(
  tell: (message: Message) => void,
  style: string,
  pageStyle: string,
  icon: string | null,
): Surface<Message> {
  const host = document.createElement('div');
  const root = host.attachShadow({ mode: 'closed' });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(style);
  root.adoptedStyleSheets = [sheet];

  // What happens on this ground is none of the page's business: its listeners would take a key for one of their own.
  const events = ['mousedown', 'mouseup', 'click', 'dblclick', 'pointerdown', 'pointerup', 'pointermove', 'mousemove'];
  for (const name of [...events, 'input', 'change', 'focusin', 'focusout', 'wheel', 'cut', 'copy', 'paste']) {
    root.addEventListener(name, event => event.stopPropagation());
  }

  const settle = () => {
    if (!document.body) return;
    observer.disconnect();
    const pageSheet = new CSSStyleSheet();
    pageSheet.replaceSync(pageStyle);
    document.adoptedStyleSheets = [...document.adoptedStyleSheets, pageSheet];
    document.documentElement.spellcheck = false;
    document.documentElement.append(host);
    if (icon === null) return;
    const link = document.createElement('link');
    link.rel = 'icon';
    link.href = icon;
    document.head.append(link);
  };
  const observer = new MutationObserver(settle);
  observer.observe(document, { childList: true, subtree: true });
  settle();

  return {
    host,
    root,
    tell,
    make: (tag, className, ...content) => {
      const element = document.createElement(tag);
      if (className) element.className = className;
      element.append(...content);
      return element;
    },
  };
}
