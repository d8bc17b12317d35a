export {
  type DraftPatch,
  type DraftSnapshot,
  type DraftTarget,
  type PreparationStatus,
  sameAttachments,
  type UpdateStatus,
} from './ownership.ts';
export { type ConnectionScope, type DraftBinding, DraftRuntime, hasContent } from './runtime.ts';
