import { ensureUnfinishedTable } from './deletion/unfinished.ts';
import { ensureFolderTable } from './folders/folder-table.ts';
import { ensurePromptImageTable } from './images/prompt-images.ts';
import { ensureContinuationTable } from './overlays/continuation.ts';
import { ensureLocalErrorTable } from './overlays/local-errors.ts';
import { ensureBackgroundSidecarSchema } from './overlays/sidecar.ts';
import { ensureTypedWordsTable } from './overlays/typed-words.ts';
import type { Store } from './store.ts';

/** Makes all tables that the history keeps beside the engine's, for a store whose rows come from elsewhere. */
export function createOwnTables(db: Store): void {
  ensureContinuationTable(db);
  ensureLocalErrorTable(db);
  ensureTypedWordsTable(db);
  ensurePromptImageTable(db);
  ensureFolderTable(db);
  ensureUnfinishedTable(db);
  ensureBackgroundSidecarSchema(db);
}
