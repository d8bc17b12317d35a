/** A web page beside the chat. It runs in a browser of its own; here are its picture and its controls. */
export { inspectionRequest } from './markup.ts';
export { WebPreviewPanel } from './panel.tsx';
export { useWebPreview } from './use-web-preview.ts';
