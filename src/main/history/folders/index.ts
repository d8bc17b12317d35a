export { forgetBegunHere, noteBegunHere, readBegunHere } from './begun-here.ts';
export { readHttpSessionContextFolders, readSshSessionContextFolders } from './deletion-folders.ts';
export { FOLDER_TABLE, readSessionContextFolders } from './folder-table.ts';
export {
  deleteSessionContextFolders,
  getSessionContextFolder,
  setSessionContextFolder,
  writeInheritedFolder,
} from './local-folders.ts';
export { getRecentSessionContextFolders, getRecentTargetFolders } from './recent-folders.ts';
export { lockSessionContextFolders, type SessionFolderScope } from './reservations.ts';
export {
  clearDeletedHttpSessionContextFolders,
  getTargetSessionContextFolder,
  setTargetSessionContextFolder,
} from './target-folders.ts';
export { remoteFolderTarget } from './target-scope.ts';
