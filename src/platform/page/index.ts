import { type PageStart, START } from '../wire/messages.ts';
import { offerEditing } from './context-menu.ts';
import { keepBrowserKeysQuiet } from './keys.ts';
import { connectWire } from './line-to-main.ts';
import { keepPageInPlace } from './links.ts';
import { followPointer } from './menu.ts';
import { reportWindowState } from './state.ts';
import type { Page } from './types.ts';

/** Connects the page with the main process. For the preload, once; it only ever runs in the top frame of our own page. */
export function connectPage(): Page {
  const shared = globalThis as unknown as Record<string, PageStart | undefined>;
  const start = shared[START];
  if (!start) throw new Error('connectPage belongs into the preload, and only once');
  delete shared[START];
  const wire = connectWire(start.send);
  keepPageInPlace(wire.send);
  keepBrowserKeysQuiet(wire.send, start.platform);
  offerEditing(wire.send);
  reportWindowState(wire.send);
  followPointer();
  return { ...wire, args: start.args, platform: start.platform };
}
