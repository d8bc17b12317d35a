/** What a web view and the panel that shows it say to each other. Places are in the page's own pixels. */

export interface ViewSize {
  width: number;
  height: number;
  /** Pixels of the screen for one of the page. */
  scale: number;
}

export interface HeldKeys {
  altKey: boolean;
  ctrlKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
}

interface Pointed extends HeldKeys {
  x: number;
  y: number;
}

export type ViewInput =
  | ({ type: 'mouse'; action: 'down' | 'up' | 'move'; button: number; buttons: number; clicks: number } & Pointed)
  | ({ type: 'wheel'; deltaX: number; deltaY: number } & Pointed)
  | ({ type: 'key'; action: 'down' | 'up'; key: string; code: string; keyCode: number; text: string } & HeldKeys)
  /** An input method's unfinished text, and finished text from any source. */
  | { type: 'compose' | 'text'; text: string }
  | { type: 'edit'; command: 'copy' | 'cut' | 'selectAll' };

export type ViewCommand =
  | ViewInput
  | { type: 'navigate'; url: string }
  /** "drawn": the last picture stands, and the next may come. */
  | { type: 'back' | 'forward' | 'reload' | 'drawn' }
  /** Without a size the view is out of sight, and sends no pictures. */
  | { type: 'show'; size: ViewSize | null }
  /** Runs in the top document, in a world that the page's own scripts can't reach. */
  | { type: 'run'; script: string }
  | { type: 'answer'; accept: boolean; text?: string };

export interface PageDialog {
  kind: 'alert' | 'confirm' | 'prompt';
  message: string;
  suggestion: string;
}

export type ViewEvent =
  | { type: 'picture'; jpeg: string }
  /** "gone": the page or its browser has ended by itself. */
  | { type: 'loading' | 'stopped' | 'ready' | 'gone' }
  | { type: 'navigated'; url: string; inPage: boolean }
  | { type: 'history'; canGoBack: boolean; canGoForward: boolean }
  | { type: 'failed'; url: string; description: string; mainFrame: boolean; aborted: boolean }
  | { type: 'refused'; url: string }
  /** The page's scripts never give way, so this view can't get to `url`. A new one can. */
  | { type: 'stuck'; url: string }
  /** `isolated`: a script that `run` started wrote it, not the page. */
  | { type: 'console'; message: string; source: string; line: number; isolated: boolean }
  | { type: 'dialog'; dialog: PageDialog | null }
  | { type: 'cursor'; cursor: string }
  | { type: 'copied'; text: string };
