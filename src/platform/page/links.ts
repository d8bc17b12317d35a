import { OWN } from '../wire/messages.ts';
import type { Send } from './line-to-main.ts';

/** Nothing may replace our page or open a window: addresses go to the main process, which decides about them. */
export function keepPageInPlace(send: Send): void {
  function outside(address: string, event?: Event): null {
    event?.preventDefault();
    // A relative link in a text leads to a page that we don't have, and no other program could find it.
    if (new URL(address).origin !== location.origin) send(OWN.outside, address);
    return null;
  }

  // Links, forms, scripts, refreshes, and addresses of other programs like mailto:
  navigation.addEventListener('navigate', (event) => {
    if (!event.destination.sameDocument && !isOwnPage(event.destination.url)) outside(event.destination.url, event);
  });

  for (const type of ['click', 'auxclick'] as const) {
    addEventListener(type, (event) => {
      if (event.defaultPrevented || event.button > 1) return;
      const link = linkAt(event);
      if (link && opensWindow(event, link)) outside(link.href, event);
    });
  }

  globalThis.open = (address) => outside(new URL(address ?? '', location.href).href);

  // A file dropped beside the places that take one would be opened by the browser. Text goes into any field.
  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => {
      if (event.defaultPrevented || isTextOverField(event)) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
    });
  }
}

function isTextOverField({ dataTransfer, target }: DragEvent): boolean {
  const types = dataTransfer?.types ?? [];
  const isText = types.some((type) => type.startsWith('text/')) && !types.includes('Files');
  return isText && target instanceof Element && target.matches(':read-write');
}

/** The link that the pointer is on. */
export function linkAt(event: MouseEvent): HTMLAnchorElement | undefined {
  return event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href !== '') as
    | HTMLAnchorElement
    | undefined;
}

export function isOwnPage(address: string): boolean {
  const { origin, pathname } = new URL(address, location.href);
  return origin === location.origin && pathname === location.pathname;
}

function opensWindow(event: MouseEvent, link: HTMLAnchorElement): boolean {
  const otherTarget = link.target !== '' && link.target !== '_self';
  return event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || otherTarget;
}
