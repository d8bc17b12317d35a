export { commitDraft, putInFront, putInFrontOfLeft, type Returned, takeOut, withoutReturned } from './commit.ts';
export type { DraftSnapshot, DraftTarget } from './ownership.ts';
export {
  type ConnectionScope,
  type DraftBinding,
  DraftRuntime,
  hasContent,
  hasOwnContent,
  onEmptied,
} from './runtime.ts';
