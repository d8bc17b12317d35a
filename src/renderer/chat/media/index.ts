/** Pictures and files that an answer points at. */
export { Lightbox } from './lightbox.tsx';
export { MediaSegmentView } from './media-view.tsx';
export { describeImageSrc, type MediaSegment, parseMediaTokens } from './tokens.ts';
export { useMediaContextMenu } from './use-media-menu.ts';
