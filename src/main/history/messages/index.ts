export { decodeContent } from './content.ts';
export { getSessionMessageContentPage } from './content-pages.ts';
export { isFinishedLocalHistory } from './finished.ts';
export { getSessionMessages } from './read.ts';
