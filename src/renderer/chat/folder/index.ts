/** The folder that a chat works in: choosing it, keeping it with the conversation, and looking into it. */
export { ContextFolderChip } from './chip.tsx';
export { FileViewer } from './file-viewer.tsx';
export { folderFault } from './nearest-folder.ts';
export { WorktreePanel } from './panel.tsx';
export { linkedFile } from './paths.ts';
export { latestProjectTreeToolCompletion } from './refresh-token.ts';
export { RemoteFolderPicker } from './remote-picker.tsx';
export { type ContextFolder, isFolderGone, useContextFolder } from './use-context-folder.ts';
