// Text that comes without keys: composed by an input method, dictated, from a panel of signs, or put in by another program.
// Where presses wait it is for what these bring about, and waits with them.

interface Words {
  /** A key has just been heard whose character the browser writes next. */
  readonly keyWrites: () => void;
  /** A word that is being composed ends here: of a box that went in the middle of one the browser tells no end. */
  readonly end: () => void;
  /** Writes what waited where the keyboard is now. */
  readonly write: (text: string) => void;
}

export function makeWords({ waits, keep }: { waits: () => boolean; keep: (text: string) => void }): Words {
  type TextBox = HTMLInputElement | HTMLTextAreaElement;
  type Before = Pick<TextBox, 'value' | 'selectionStart' | 'selectionEnd'>;
  /** Where a word is composed that is for what comes, what that held before, and the word so far. */
  let composed: { readonly box: TextBox; readonly before: Before; text: string } | null = null;
  let isKeys = false;

  const end = () => {
    if (composed === null) return;
    const { box, before, text } = composed;
    composed = null;
    box.value = before.value;
    if (before.selectionStart !== null) box.setSelectionRange(before.selectionStart, before.selectionEnd);
    if (text !== '') keep(text);
    document.documentElement.toggleAttribute('data-composing', false);
  };

  /** The browser lets nobody hold back a word. So it is composed where it was begun, unheard, and taken out once it stands. */
  const hear = (event: CompositionEvent | InputEvent) => {
    const box = event.composedPath()[0] as TextBox;
    const isWhole = event.type === 'beforeinput' && (event as InputEvent).inputType === 'insertText' && !isKeys;
    // A key writes once: what follows at that very moment is none's.
    if (event.type === 'beforeinput') isKeys = false;
    if (isWhole && composed === null && event.isTrusted && waits()) {
      event.preventDefault();
      event.stopImmediatePropagation();
      keep(event.data ?? '');
      return;
    }
    if (event.type === 'compositionstart' && event.isTrusted && waits() && /^(input|textarea)$/.test(box.localName)) {
      const { value, selectionStart, selectionEnd } = box;
      composed = { box, before: { value, selectionStart, selectionEnd }, text: '' };
      document.documentElement.toggleAttribute('data-composing', true);
    }
    if (composed === null) return;
    event.stopImmediatePropagation();
    if (/^composition(update|end)$/.test(event.type)) composed.text = event.data ?? '';
    if (event.type === 'compositionend') end();
  };
  for (const type of ['compositionstart', 'compositionupdate', 'beforeinput', 'input', 'compositionend']) {
    window.addEventListener(type, event => hear(event as CompositionEvent), true);
  }
  document.addEventListener('wordkept', event => keep((event as InputEvent).data!));

  return {
    keyWrites: () => {
      isKeys = true;
      setTimeout(() => (isKeys = false));
    },
    end,
    // A text box takes it as typed, all else as the page wants.
    write: text => {
      if (document.execCommand('insertText', false, text)) return;
      document.activeElement?.dispatchEvent(new InputEvent('wordback', { data: text, bubbles: true }));
    },
  };
}
