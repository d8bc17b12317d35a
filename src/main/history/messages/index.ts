export { decodeContent } from './content.ts';
export { getSessionMessageContentPage } from './content-pages.ts';
export { isFinishedLocalHistory } from './finished.ts';
export { getSessionMessages, getSessionMessagesSlice } from './read.ts';
