/** Files that others change too: read whole, changed in the smallest place, published by rename. */

export { createCachedReader } from './writing/cached-read.ts';
export { digest } from './writing/digest.ts';
export {
  EngineFileError,
  explainFileErrorsIn,
  inYamlFile,
  refusedChange,
  unlessReadOnly,
} from './writing/file-error.ts';
export { parseJson, parseJsonObject, setAside } from './writing/json-file.ts';
export {
  type FileImage,
  fileBytes,
  isReadOnly,
  linkTarget,
  removeLeftovers,
  safeWriteFile,
  sameImage,
} from './writing/publish.ts';
export { settledBytes } from './writing/settled-read.ts';
export { changeSharedFile, publishIfUnchanged, sharedText } from './writing/shared-file.ts';
export {
  type ExpectedSource,
  prepareFileRemoval,
  prepareFileReplacement,
  removeIfUnchanged,
  type StagedFileChange,
} from './writing/staged-change.ts';
export { askPipe, isPipe } from './writing/whole-file.ts';
export { isMapping, parseYaml, valueAt } from './yaml/document.ts';
export { atPath, parseNodes, type YamlNode, type YamlPath } from './yaml/nodes.ts';
export { renderBlock } from './yaml/render.ts';
export { withoutRepeatedKeys } from './yaml/repeated-keys.ts';
export { pathsOfKey, scalarText } from './yaml/scalars.ts';
export { editYamlNode, openYaml, type YamlSession } from './yaml/session.ts';
