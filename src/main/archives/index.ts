/** Archives are hostile until proved otherwise: libraries only read them, and what is written is decided here. */
export { ArchiveError, type ArchiveFault } from './archive-error.ts';
export { unsafeArchivePath } from './entry-path.ts';
export { extractArchive, extractToTemp } from './extract.ts';
export { extractTar } from './tar.ts';
export { directory, type FileTree, sameTree, tree, treeDigest } from './tree.ts';
export { type ExtractOptions, MOST_BYTES, MOST_FILES } from './writer.ts';
export { extractZip } from './zip.ts';
