/**
 * The desktop as the application sees it: life cycle, windows, requests from the page, dialogs, secure storage.
 * Nothing outside this folder knows that a Chromium draws the windows.
 */

import type { ViewCommand, ViewEvent } from '../shared/web-view.ts';

export type Off = () => void;

export interface PlatformOptions {
  version: string;
  packaged: boolean;
  /** Folder of the files that ship beside the application. */
  resources: string;
  /** Folder of the built interface, with its `index.html`. */
  interfaceFolder: string;
  /** Text of the built script that runs in the page before its own scripts. */
  preload: string;
  window: WindowShape;
}

/** Known before any window is opened, because the browser already starts then. */
export interface WindowShape {
  title: string;
  /** Size of the very first window; later ones come back where the user left them. */
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
}

export interface Platform {
  app: App;
  windows: Windows;
  requests: Requests;
  dialogs: Dialogs;
  menus: Menus;
  secrets: Secrets;
  system: System;
  webViews: WebViews;
}

/** What a further launch wants of the running application: its window, or its end. */
export type LaunchWish = 'activate' | 'close';

export interface App {
  readonly version: string;
  readonly packaged: boolean;
  /** Folder of the files that ship beside the application. */
  readonly resources: string;
  readonly executable: string;
  /** Closing the window leaves it running: on macOS, where an icon of its own brings the window back. */
  readonly outlivesWindow: boolean;
  /** Per-user data folder; may be set until the instance is taken. */
  userData: string;
  readonly ready: boolean;
  /** A switch for the browser that draws the windows; only before `start`. */
  addSwitch(name: string, value?: string): void;
  /** True when this process is now the only instance for its user data. Otherwise the holder has been told of this launch. */
  takeInstance(onSecondLaunch: (wish: LaunchWish) => void, wish?: LaunchWish): boolean;
  /**
   * Starts the browser; resolves when windows may be opened and secure storage may be used.
   * A further call gives the same promise, so it can be called early and awaited later.
   */
  start(): Promise<void>;
  /** Called at every quit request, in order of registration; `hold` keeps the application running for now. */
  onQuit(listener: (request: { hold(): void }) => void): void;
  onAllWindowsClosed(listener: () => void): void;
  /** macOS: the user clicked the application's icon. */
  onActivate(listener: () => void): void;
  /** A process of the browser ended by itself. */
  onChildGone(listener: (child: { type: string; exitCode: number }) => void): void;
  /** Starts a successor once this process has ended; takes effect at the final exit. */
  relaunch(args?: string[]): void;
  quit(): void;
  /** A signal has asked for the end. The system sends it to everything at once, and doesn't wait long. */
  readonly signalled: boolean;
  exit(code: number): never;
}

export interface Windows {
  open(options: WindowOptions): AppWindow;
}

export interface WindowOptions {
  query?: Record<string, string>;
  /** Readable in the page before its own scripts run. */
  args: Record<string, string | boolean>;
  /** Content-security policy of every answer that the page gets from the application. */
  policy: string;
}

export interface AppWindow {
  readonly id: number;
  readonly closed: boolean;
  readonly focused: boolean;
  /** Restores, raises and focuses the window. */
  activate(): void;
  /** As the user's own closing: the page may ask first, and stay. */
  askToClose(): void;
  /** False when the page is gone. */
  send(channel: string, ...values: unknown[]): boolean;
  toggleDevTools(): void;
  /** Loads the page anew, also one that has crashed. */
  reload(): void;
  /** Says something in place of the application's page, with a button that loads that again. */
  explain(notice: WindowNotice): void;
  on<E extends keyof WindowEvents>(event: E, listener: (...values: WindowEvents[E]) => void): Off;
}

export interface WindowNotice {
  title: string;
  text: string;
  again: string;
}

export interface WindowEvents {
  /** The page has painted for the first time. */
  ready: [];
  loaded: [];
  loadFailed: [code: number, text: string];
  closed: [];
  /** The user has come back to it. */
  focused: [];
  crashed: [reason: string, code: number];
  /** The page left its document; moves inside the page don't count. */
  left: [];
  /** The page wanted to go to another address, which never happens. */
  outside: [address: string];
  console: [ConsoleLine];
}

export interface ConsoleLine {
  level: 'debug' | 'info' | 'warning' | 'error';
  text: string;
  source: string;
  line: number;
  mainFrame: boolean;
}

/** Who calls: always the top frame of our own page. */
export interface Caller {
  window: AppWindow;
  /** New at each load of the page. */
  document: number;
  /** True once that document is gone. */
  readonly gone: boolean;
  /** Sends an event to that document only; false when it is gone. */
  send(channel: string, ...values: unknown[]): boolean;
}

/** One end of a two-way line. Set the listeners before the first wait, or early messages are lost. */
export interface Port {
  post(value: unknown): void;
  close(): void;
  // biome-ignore lint/suspicious/noExplicitAny: whoever opens the port knows what crosses it.
  onMessage?: (value: any) => void;
  onClose?: () => void;
}

// biome-ignore lint/suspicious/noExplicitAny: the channel table gives the types; this is the wire below it.
type Values = any[];

/** A plain record on purpose: the data-root lock replaces `handle` by a guarded one. */
export interface Requests {
  handle(channel: string, answer: (from: Caller, ...values: Values) => unknown): void;
  listen(channel: string, receive: (from: Caller, ...values: Values) => void): void;
  openPort(channel: string, receive: (from: Caller, port: Port, ...values: Values) => void): void;
}

export interface Question {
  message: string;
  detail?: string;
  buttons: string[];
  default?: number;
  cancel?: number;
}

export interface Dialogs {
  /** Blocks until the user has read it; works before `start`. */
  error(title: string, text: string): void;
  /** Index of the pressed button; closing the window counts as `cancel`. */
  ask(question: Question & { window?: AppWindow }): Promise<number>;
  password(request: { window?: AppWindow; page: string }): Promise<string | null>;
  folder(options?: { window?: AppWindow }): Promise<string | null>;
  file(options: { window?: AppWindow; name: string; extensions: string[] }): Promise<string | null>;
  save(options: { window?: AppWindow; name: string }): Promise<string | null>;
}

export interface Menus {
  /** Keys like "CmdOrCtrl+N" that the page didn't take for itself. Only letters that the browser would otherwise use. */
  commands(keys: Record<string, (window: AppWindow) => void>): void;
  /** A small menu at the pointer; the index that was chosen, or null. */
  popup(window: AppWindow, labels: string[]): Promise<number | null>;
}

export interface Secrets {
  available(): boolean;
  encrypt(text: string): Uint8Array;
  /** Throws when the bytes were sealed elsewhere or damaged. */
  decrypt(bytes: Uint8Array): string;
}

/** The desktop's own settings of proxies: "PROXY host:port" and the like by scheme, or '' for none. */
export interface DesktopProxies {
  http: string;
  https: string;
  /** Hosts that go without, as this system writes them. */
  except: string[];
}

export interface System {
  openAddress(url: string): Promise<void>;
  /** Error text, or '' when the file was opened. */
  openFile(path: string): Promise<string>;
  reveal(path: string): Promise<void>;
  /** `html` is the same text for programs that take more than plain ones. */
  copy(window: AppWindow, text: string, html?: string): Promise<void>;
  notify(window: AppWindow, title: string, text: string): void;
  askMicrophone(): Promise<boolean>;
  /** "DIRECT", "PROXY host:port" or another answer of the system. */
  proxyFor(url: string): Promise<string>;
  /** Nothing where the desktop gave no answer. */
  desktopProxies(): Promise<DesktopProxies | undefined>;
}

export interface WebViewOptions {
  /** Of the screen that the first view is shown on. */
  scale: number;
  /** Asked of every document, however it comes: typed, linked, redirected or framed. */
  allows(address: string): boolean;
  onEvent(event: ViewEvent): void;
}

/** A foreign page, apart from all of ours. It gets no window, download, file or device. */
export interface WebView {
  send(command: ViewCommand): void;
  close(): void;
}

export interface WebViews {
  open(options: WebViewOptions): WebView;
  /** Resolves when nothing of them runs any more. */
  closeAll(): Promise<void>;
}
