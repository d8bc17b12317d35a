/** What the page and the main process say to each other. Values cross as `pack` writes them. */
export type FromPage =
  | { t: 'call'; id: number; channel: string; values: unknown[] }
  | { t: 'send'; channel: string; values: unknown[] }
  | { t: 'open'; id: number; channel: string; values: unknown[] }
  | PortMessage;

export type ToPage =
  | { t: 'answer'; id: number; value: unknown }
  | { t: 'failure'; id: number; text: string }
  /** The answer to that call lies ready at these addresses, piece by piece; long ones travel faster as response bodies. */
  | { t: 'fetch'; id: number; paths: string[] }
  | { t: 'event'; channel: string; values: unknown[] }
  | PortMessage;

export type PortMessage = { t: 'port'; id: number; value: unknown } | { t: 'shut'; id: number };

/** Channels of this layer's own, from the page, beside those of the application. */
export const OWN = {
  /** An address that the page wanted to go to. */
  outside: 'platform:outside',
  focus: 'platform:focus',
  /** A press on the window while a dialog stands over it. */
  pressed: 'platform:pressed',
  resized: 'platform:resized',
  /** Background and colour scheme of the page, for the first moment of the next start. */
  look: 'platform:look',
  key: 'platform:key',
  path: 'platform:path',
  /** A command of the text menu. */
  edit: 'platform:edit',
} as const;

/** What the preload finds when it starts. */
export interface PageStart {
  send(text: string): void;
  args: Record<string, string | boolean>;
  platform: string;
}

/** What the main process finds in the page. */
export interface PageReceiver {
  receive(text: string): void;
  /** A file that waits for its path. */
  file(id: number): unknown;
  menu(labels: string[]): Promise<number | null>;
  /** Whether the page takes no input, because a dialog waits. */
  block(blocked: boolean): void;
}

/** Global names that exist for a moment or for good in our page. */
export const BINDING = '__quorvelSend';
export const START = '__quorvelStart';
export const RECEIVER = '__quorvelPage';
