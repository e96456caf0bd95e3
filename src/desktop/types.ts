// The records of the desktop layer: what the program asks of the computer it runs on, and nothing more.
//
// `openWindow` (window.ts) shows a page of the program's own files in an app window of the installed browser engine and
// answers a `DesktopWindow`. A window has an engine and a profile of its own, so several can live side by side, with or
// without a display. What needs no window stands in modules of its own: `instance`, `places`, `outside`, `registry`,
// `facts`.

// --- The screen -----------------------------------------------------------------------------------------------------

/** In the window system's screen coordinates. */
export interface Rectangle {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export interface Display {
  readonly bounds: Rectangle;
  /** The bounds without taskbars and docks. */
  readonly workArea: Rectangle;
  /** Device pixels to a CSS pixel at a page scale of 100%. */
  readonly scale: number;
  readonly primary: boolean;
}

/** Where a window opens. Without `x` and `y` it is centred on the primary display. */
export interface WindowPlace {
  readonly x?: number;
  readonly y?: number;
  readonly width: number;
  readonly height: number;
  readonly maximized: boolean;
}

// --- The window and its page ----------------------------------------------------------------------------------------

export interface PageFile {
  /** Its media type. */
  readonly type: string;
  readonly bytes: Uint8Array;
}

export interface WindowOptions {
  readonly title: string;
  /** A PNG or ICO file, or null. */
  readonly icon: string | null;
  /** "#rrggbb", shown until the page has drawn itself. */
  readonly background: string;
  readonly leastWidth: number;
  readonly leastHeight: number;
  /**
   * Decides where the window opens. Called with null before the engine runs (no display is known yet: the likeliest
   * place, so that the window need not jump), and again with the work areas once they are known.
   */
  readonly place: (workAreas: readonly Rectangle[] | null) => WindowPlace;

  /** The folder whose files the page may load; nothing outside it is ever served. */
  readonly files: string;
  /** A file that lies in no folder, by the path of its address, "/" first; null for one that there is not. Asked first. */
  readonly made?: ((path: string) => PageFile | null) | undefined;
  /** The Content-Security-Policy header of every response. */
  readonly policy: string;

  /**
   * The page's end of the bridge, or null: the text of a JavaScript function expression that takes one `PageHost`. It is
   * called in the page before any of the page's own scripts run, and is the only thing that ever holds the `PageHost`.
   */
  readonly preload: string | null;
  /**
   * Answers one request of the page. The answer crosses as JSON; a thrown error rejects the page's promise with the
   * error's message. Several requests may be under way: whoever needs them in turn queues them.
   */
  readonly onRequest: (channel: string, args: readonly unknown[]) => unknown;
  /** Whether a request asks only what could be done: a no to that is no refused text, which would keep the window open. */
  readonly onlyAsks?: (channel: string) => boolean;
  /** The browser has come up, and is asked for the window from now on. */
  readonly onUp?: () => void;
  /** The page has been given a file that it asked for, named as in `made`. */
  readonly onGiven?: (path: string) => void;
  /**
   * An address the page wanted to go to or to open in a new window, the person having just pressed something. It went
   * nowhere; called once for each press.
   */
  readonly onAddress: (address: string) => void;
  /** A warning or an error on the page's console, or the end of the page's process. */
  readonly onFault: (fault: PageFault) => void;

  /** A folder only this window uses; made when missing. */
  readonly profile: string;
  /** No display is used: nothing appears, input and screenshots work all the same. */
  readonly headless: boolean;
  /** The browser to run; null: the installed one, found. */
  readonly browser: string | null;
  /** Device pixels to a CSS pixel, whatever the screen has; for checks. */
  readonly scale?: number;
}

/** What the preload function is given. Arguments, answers and payloads cross as JSON. */
export interface PageHost {
  /** A request and its answer. */
  ask(channel: string, args: readonly unknown[]): Promise<unknown>;
  /** A request whose answer nobody waits for. */
  tell(channel: string, args: readonly unknown[]): void;
  /** Calls `listener` with the payload of every event that `DesktopWindow.send` sends on the channel. */
  hear(channel: string, listener: (payload: unknown) => void): void;
}

export type PageFault =
  | { readonly kind: 'console'; readonly message: string; readonly source: string; readonly line: number }
  | { readonly kind: 'gone'; readonly reason: string };

export interface WindowEvents {
  /** The window was moved, resized, maximised or un-maximised. */
  place: () => void;
  fullScreen: (on: boolean) => void;
  /** The page's process had ended, and the page was loaded anew: it knows nothing of what it showed. */
  reloaded: () => void;
  /**
   * The window is gone; called once. `agreed` is false when nobody was asked: the browser was ended from outside, or it
   * or its page broke down for good.
   */
  closed: (agreed: boolean) => void;
}

export interface DesktopWindow {
  /** True from the moment the window is gone; every call below then does nothing and answers null, false or "". */
  readonly destroyed: boolean;
  /** The browser's name and version, as "Chrome/141.0.7390.54". */
  readonly engine: string;
  /** Shows a page, named relative to `files` with "/" between folders. Resolves when it has loaded. */
  load(page: string): Promise<void>;
  /** The displays as last seen (they are looked at once a second). */
  displays(): readonly Display[];

  on<Name extends keyof WindowEvents>(event: Name, listener: WindowEvents[Name]): void;
  /** Sends an event to the page; one sent before the page has loaded arrives when it has. */
  send(channel: string, payload: unknown): void;

  /** The un-maximised rectangle, and whether the window is maximised now. Kept after the window is gone. */
  geometry(): Rectangle & { readonly maximized: boolean };
  setSize(width: number, height: number): Promise<void>;
  maximize(): Promise<void>;
  restore(): Promise<void>;
  /** Answers whether the window is full screen now. */
  setFullScreen(on: boolean): Promise<boolean>;
  readonly fullScreen: boolean;
  /** Brings the window to the front, un-minimised. */
  focus(): Promise<void>;

  /**
   * Asked whenever the person closes the window or chooses Quit: true lets it close. Without one it closes. Before it, the
   * text box being typed into is left, and what the page asks for then is answered; an answer whose `ok` is false (a text
   * that was refused) keeps the window open without a question, twice. So does a box or picker still on the screen.
   */
  setCloseQuestion(mayClose: () => Promise<boolean>): void;
  /**
   * Shows what comes from outside while a person may be typing. What is typed in one go goes in first: the text box is left, as
   * by a click elsewhere, and what the page asks for then is answered. What is pressed from then on until it is shown is let
   * go, unless the person was asked meanwhile. False when the text was refused: then nothing is shown.
   */
  interrupt(show: () => Promise<void>): Promise<boolean>;
  /** Asks as a person's close would; answers whether the window closed. */
  close(): Promise<boolean>;
  /** Closes without a question. Resolves when the engine has ended. */
  destroy(): Promise<void>;

  /**
   * Whether the person has just pressed a key or the mouse in the page, and nothing has been let out of the program for it
   * yet. What leaves at the page's wish asks this first, so that a script in the page can send nothing by itself.
   */
  takePress(): Promise<boolean>;
  /**
   * Whether something was pressed in the last minutes, for what stays in the program and may have waited for other work. Each
   * repetition of a key held down counts, too. With `keeps` the press can be taken again.
   */
  takeWaitingPress(keeps?: boolean): Promise<boolean>;

  setMenu(menu: Menu): void;
  /** The menu as last set. */
  menu(): Menu;

  /** Answers the index of the button chosen; Escape counts as `cancelButton`. Boxes and pickers come one at a time. */
  showMessage(box: MessageBox): Promise<number>;
  /** Answers null when the person cancelled. */
  showPassword(box: PasswordBox): Promise<PasswordAnswer | null>;
  /** Answers an existing file's absolute path, or null. */
  showOpenPicker(picker: OpenPicker): Promise<string | null>;
  /** Answers an absolute path, or null; the person has agreed to replace what is there. */
  showSavePicker(picker: SavePicker): Promise<string | null>;

  readClipboard(): Promise<ClipboardContents>;
  /** Replaces the clipboard's contents with both forms at once. Answers whether it did. */
  writeClipboard(contents: ClipboardContents): Promise<boolean>;
  /** The window's own Cut, Copy, Paste: the page gets the real clipboard events in whatever has the focus. */
  edit(command: EditCommand): Promise<void>;

  /** What only checks use: the window driven as a person drives it, and looked at. */
  readonly driver: WindowDriver;
}

export type EditCommand = 'cut' | 'copy' | 'paste';

export interface ClipboardContents {
  readonly text: string;
  /** "" when there is none. */
  readonly html: string;
}

// --- The menu -------------------------------------------------------------------------------------------------------

export type Menu = readonly MenuEntry[];

export type MenuEntry =
  | {
      readonly kind: 'item';
      readonly label: string;
      /** As on Windows: "Ctrl+Shift+S", "F12", "Alt+=", "Ctrl+`", "Alt+Shift+Right"; or null. */
      readonly key: string | null;
      /** Shown while it is pointed at, and read out with it. */
      readonly tip?: string | undefined;
      readonly enabled: boolean;
      readonly choose: () => void;
    }
  /** A standard command; its key and what it does are the layer's. Quit closes the window as the person would. */
  | { readonly kind: 'role'; readonly label: string; readonly role: EditCommand | 'quit' }
  | {
      readonly kind: 'submenu';
      readonly label: string;
      readonly tip?: string | undefined;
      readonly enabled: boolean;
      readonly entries: Menu;
    }
  | { readonly kind: 'separator' };

// --- Boxes and pickers ----------------------------------------------------------------------------------------------

export interface MessageBox {
  readonly kind: 'warning' | 'question' | 'information';
  readonly title: string;
  readonly message: string;
  readonly detail: string;
  readonly buttons: readonly string[];
  /** Indexes into `buttons`. */
  readonly defaultButton: number;
  readonly cancelButton: number;
}

/** Asks for a password, above the page like every box: what is typed never reaches it. */
export interface PasswordBox {
  readonly title: string;
  readonly message: string;
  readonly detail: string;
  /** A box to type into for each of these words. */
  readonly fields: readonly string[];
  /** Enter presses the first; the last cancels. */
  readonly buttons: readonly string[];
  /** Why what was typed the last time did not do, or null. */
  readonly problem: string | null;
}

export interface PasswordAnswer {
  /** What was typed into each box. */
  readonly texts: readonly string[];
  /** Index into `buttons`. */
  readonly button: number;
}

export interface FileFilter {
  readonly label: string;
  /** Without the dot, in lower case; an empty list shows every file. */
  readonly extensions: readonly string[];
}

export interface OpenPicker {
  readonly title: string;
  readonly buttonLabel: string;
  readonly folder: string;
  readonly filters: readonly FileFilter[];
}

export interface SavePicker {
  readonly title: string;
  readonly buttonLabel: string;
  /** The suggested file, an absolute path. */
  readonly defaultPath: string;
  /** The chosen filter's first extension is put on a name typed without one of the filters' extensions. */
  readonly filters: readonly FileFilter[];
}

// --- Driving a window in a check ------------------------------------------------------------------------------------

export interface KeyPress {
  /** A `KeyboardEvent.key`: "a", "Enter", "F2", "ArrowDown". */
  readonly key: string;
  readonly ctrl?: boolean;
  readonly shift?: boolean;
  readonly alt?: boolean;
  /** What it writes, where that is another character than the key's, as after a dead key. */
  readonly writes?: string;
  /** How often the key comes again while it is held down. */
  readonly repeats?: number;
  /** It is let go where the window does not hear of it, as Alt is after Alt and Tab. */
  readonly leaves?: boolean;
}

export interface MouseInput {
  readonly kind: 'down' | 'up' | 'move' | 'wheel';
  /** CSS pixels from the window's inner top left corner, as `clientX` and `clientY` count them. */
  readonly x: number;
  readonly y: number;
  readonly button?: 'left' | 'middle' | 'right';
  /** 2 for a double click. */
  readonly clicks?: number;
  readonly deltaX?: number;
  readonly deltaY?: number;
  readonly ctrl?: boolean;
  readonly shift?: boolean;
  readonly alt?: boolean;
}

/** The box or picker on the screen. */
export type ShownDialog =
  | { readonly kind: 'message'; readonly box: MessageBox; readonly answer: (button: number) => Promise<void> }
  | {
      readonly kind: 'password';
      readonly box: PasswordBox;
      readonly answer: (typed: PasswordAnswer | null) => Promise<void>;
    }
  | { readonly kind: 'open'; readonly picker: OpenPicker; readonly answer: (path: string | null) => Promise<void> }
  | { readonly kind: 'save'; readonly picker: SavePicker; readonly answer: (path: string | null) => Promise<void> };

export interface WindowDriver {
  /** Key down, character and key up. */
  press(key: KeyPress): Promise<void>;
  /** Presses as somebody does who types on, and does not look what came of the keys before. */
  strike(key: KeyPress): Promise<void>;
  /** The check keeps the page waiting: whoever presses something does not wait for what comes of it. */
  heldBack(): void;
  /** Text inserted as typed. */
  type(text: string): Promise<void>;
  /** What an input method shows of a word before it stands; `type` then puts the word in. */
  compose(text: string): Promise<void>;
  mouse(input: MouseInput): Promise<void>;
  /** Move, down and up. */
  click(x: number, y: number): Promise<void>;
  /** Runs a script in the page; answers its value, a promise's once settled. Throws what the script throws. */
  run(script: string): Promise<unknown>;
  /** Draws the page in the few colours of a system set to high contrast, or in its own again. */
  highContrast(on: boolean): Promise<void>;
  /** A PNG of the window, or of one rectangle of it. */
  capture(area?: Rectangle): Promise<Uint8Array>;
  /** Waits at most ten seconds for a box or picker. */
  dialog(): Promise<ShownDialog>;
  /** The window's close button pressed, as far as the browser can tell. */
  pressClose(): Promise<void>;
  /** Ends the page's process. */
  breakPage(): Promise<void>;
  /** Where a part of the layer's own surface stands (a top menu, an open menu's item, a box's button), by its words. */
  find(words: string): Promise<Rectangle | null>;
}

// --- The computer ---------------------------------------------------------------------------------------------------

/** A second start of the program, handed to the first. */
export interface Launch {
  readonly argv: readonly string[];
  /** The working directory of the process that was started: relative paths in `argv` count from it. */
  readonly folder: string;
}

/** The person's folders. `data` exists when it is answered; null when it cannot be had. */
export interface Places {
  readonly data: string | null;
  readonly documents: string;
  readonly temporary: string;
}

/** The regional settings; off Windows only `name` is known. */
export interface SystemSettings {
  readonly name: string;
  readonly shortDate: string | null;
  readonly shortTime: string | null;
  readonly longTime: string | null;
  readonly currency: string | null;
  readonly currencyPositive: string | null;
  readonly currencyNegative: string | null;
  readonly measure: string | null;
  readonly paperSize: string | null;
  readonly decimal: string | null;
  readonly thousands: string | null;
  readonly grouping: string | null;
  readonly list: string | null;
}

export interface PrinterPaper {
  readonly printer: string | null;
  /** The paper's number as Excel numbers papers: 9 is A4, 1 is Letter. */
  readonly paperSize: number;
  readonly orientation: 'portrait' | 'landscape';
}

/** What the program takes from the computer, each read on first need and then held for the run. */
export interface ComputerFacts {
  readonly regional: SystemSettings;
  readonly printer: PrinterPaper;
  readonly userName: string | null;
  readonly screenScale: number;
}
