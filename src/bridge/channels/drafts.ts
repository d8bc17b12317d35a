import type { OpenTab } from '../../shared/chat/open-tab.ts';
import { call } from '../channel.ts';

export const draftChannels = {
  /** What was typed when this data root was left. It stays on the disk until the page has noted its drafts. */
  'kept-drafts': call<[], OpenTab[]>(),
};
