/** Archives are hostile until proved otherwise: libraries only read them, and what is written is decided here. */
export { ArchiveError } from './archive-error.ts';
export { unsafeArchivePath } from './entry-path.ts';
export { extractToTemp } from './extract.ts';
export { directory, type FileTree, sameTree, tree, treeDigest } from './tree.ts';
export { extractZip } from './zip.ts';
