/** Archives are hostile until proved otherwise: libraries only read them, and what is written is decided here. */
export { ArchiveError } from './archive-error.ts';
export { entrySegments, unsafeArchivePath } from './entry-path.ts';
export { extractToTemp } from './extract.ts';
export { readTar, type TarSource, withTarFile } from './tar.ts';
export { directory, type FileTree, sameTree, tree, treeDigest } from './tree.ts';
export { type AddEntry, writeTar } from './write-tar.ts';
export type { Entry } from './writer.ts';
export { extractZip } from './zip.ts';
