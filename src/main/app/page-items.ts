import { dirname, join } from 'node:path';
import type { appChannels } from '../../bridge/channels/app.ts';
import type { Handlers } from '../../bridge/index.ts';
import { removeWhenFree, textWhenFree } from '../../platform/files/index.ts';
import { fieldsOf, jsonOf } from '../../shared/record.ts';
import { flushFolder, isMissing, replaceFile } from '../roots/index.ts';

let file = '';
let items: Record<string, string | null> = {};

/** They lie beside the page's own storage, whose keys they have: both belong to the device. */
export function keepPageItemsIn(userData: string): void {
  file = join(userData, 'page-items.json');
  items = readItems();
}

function readItems(): typeof items {
  try {
    const stored = Object.entries(fieldsOf(jsonOf(textWhenFree(file))));
    return Object.fromEntries(
      stored.filter((item): item is [string, string | null] => item[1] === null || typeof item[1] === 'string'),
    );
  } catch (error) {
    if (!isMissing(error)) console.warn('[page-items] unreadable', error);
    return {}; // the page has its own copy, which is a few seconds older
  }
}

export const pageItemHandlers: Pick<Handlers<typeof appChannels>, 'keep-page-item' | 'kept-page-items'> = {
  'keep-page-item'(key, value) {
    items = { ...items, [key]: value };
    try {
      replaceFile(file, JSON.stringify(items));
    } catch (error) {
      removeWhenFree(file); // an old one would overrule the page's copy at the next start
      throw error;
    }
    flushFolder(dirname(file));
  },
  'kept-page-items': () => items,
};
