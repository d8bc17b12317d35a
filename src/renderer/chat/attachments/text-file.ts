import { decodeKnown, decodeUnicode } from '../../../shared/text-encoding.ts';

const TEXT_MIME = /^(?:text\/|application\/(?:json|xml|javascript|x-sh|x-yaml|yaml|toml|sql)$|.*\+(?:json|xml)$)/i;

/** Systems know no type for most of these, and take ".ts" for a film. */
const TEXT_KINDS = new Set(
  `txt md markdown rst tex log csv tsv json jsonl yaml yml toml ini cfg conf env properties xml html htm css scss less
  js mjs cjs jsx ts mts tsx vue svelte py rb php go rs java kt swift c h cc cpp hpp cs lua r pl dart scala sh bash zsh
  ps1 bat sql graphql proto diff patch gitignore dockerfile makefile readme license`.split(/\s+/),
);

export function isTextFile(mime: string, name: string): boolean {
  return TEXT_MIME.test(mime) || TEXT_KINDS.has(name.slice(name.lastIndexOf('.') + 1).toLowerCase());
}

/**
 * Nothing for bytes that would arrive garbled: a film called ".ts", a table in a code page of its own. That one can only
 * be told by its looks, so `mayGuess` is for an engine that can't read the file itself.
 */
export function decodeText(bytes: Uint8Array, mayGuess = false): string | undefined {
  const text = mayGuess ? decodeKnown(bytes) : decodeUnicode(bytes);
  return text?.includes('\0') ? undefined : text;
}
