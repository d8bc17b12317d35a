export {
  type DraftPatch,
  type DraftSnapshot,
  type DraftTarget,
  sameAttachments,
} from './ownership.ts';
export { type ConnectionScope, type DraftBinding, DraftRuntime, hasContent, onEmptied } from './runtime.ts';
