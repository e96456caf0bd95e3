// The program's own document: it fills the window, holds the page in a frame, and asks the person above it. The page is of
// another origin and runs in another process, so it can neither see what is asked nor answer it.

import type { Dialogs } from './dialogs.ts';
import type { CoverCommands, CoverMessage } from './messages.ts';
import type { Rules } from './rules.ts';
import type { Surface } from './surface.ts';

export function makeCover(
  surface: Surface<CoverMessage>,
  dialogs: Dialogs,
  rules: Rules,
): Pick<CoverCommands, 'showPage' | 'setTitle' | 'letGo'> {
  const { host, root, tell } = surface;
  let frame: HTMLIFrameElement | null = null;
  const programTitle = document.title;

  let mayLeave = false;
  window.addEventListener('beforeunload', event => {
    if (!mayLeave) event.preventDefault();
  });
  window.addEventListener('resize', () => tell({ kind: 'resized' }));

  // --- The keyboard: the open box has it, else the page ---

  window.addEventListener(
    'keydown',
    event => {
      // The layer's own key, which carries an editing command; see edit() in window.ts.
      if (event.key === 'F24') return;
      // A box is answered by a person alone.
      if (event.isTrusted && dialogs.isOpen()) dialogs.press(event);
      const target = event.composedPath()[0] === host ? root.activeElement : null;
      if (rules.isCommand(event) && !rules.isHarmless(event, target)) event.preventDefault();
    },
    true,
  );

  /** What had the keyboard last in the box on top. */
  let typedIn: Element | null = null;
  root.addEventListener('focusin', event => {
    typedIn = event.target as Element;
  });
  // The page may ask for the keyboard at any time, and the browser gives it even from under a modal box.
  window.addEventListener('blur', () =>
    setTimeout(() => {
      if (dialogs.isOpen() && document.activeElement === frame && typedIn?.isConnected)
        (typedIn as HTMLElement).focus();
    }),
  );
  const handOn = () => {
    if (!dialogs.isOpen()) frame?.focus();
  };
  window.addEventListener('focus', handOn);

  return {
    letGo: () => {
      mayLeave = true;
    },
    setTitle: title => {
      document.title = title;
    },
    showPage: address =>
      new Promise(resolve => {
        frame?.remove();
        frame = document.createElement('iframe');
        // A title would be shown beside the mouse.
        frame.ariaLabel = programTitle;
        // No windows, no dialogs or printing of the browser's, no way out of the frame. Of the computer's devices, the
        // clipboard and the screen a frame of another origin has none without being allowed to.
        frame.sandbox.add('allow-scripts', 'allow-same-origin');
        frame.addEventListener('load', () => {
          handOn();
          resolve();
        });
        frame.src = address;
        document.body.append(frame);
      }),
  };
}
