/*
 * Sorts files by the ending of their name, without reading them: whether they are pictures, binary
 * or Markdown, which language colours them and which icon they get. The lists become sets and one
 * map when the module loads, and the lookups in them use the lower-cased ending.
 */
import type { IconName } from '../../ui/index.ts';
import { displayName } from './paths.ts';

/**
 * Splits at any whitespace, so a list may run over several lines; one that began with a space
 * would add an empty ending.
 */
const words = (list: string) => new Set(list.split(/\s+/));

const VIEWABLE_IMAGE_EXTENSIONS = words('png jpg jpeg gif bmp webp svg ico');
/**
 * Shares no ending with the viewable images, so the order in which the two are asked doesn't
 * change the answer.
 */
const BINARY_EXTENSIONS = words(
  `heic heif tiff tif raw psd ai eps pdf mp4 mov avi mkv flv wmv mp3 wav flac aac ogg wma zip rar 7z tar gz bz2 xz
  exe dmg pkg deb rpm msi dll so dylib bin dat db sqlite sqlite3 woff woff2 ttf otf eot`,
);
const TABLES = words('csv tsv xls xlsx ods');
const TEXTS = words('txt md json yaml yml xml log js ts py css html');

const LANGUAGES = {
  javascript: 'js jsx vue svelte',
  typescript: 'ts tsx',
  json: 'json',
  html: 'html htm',
  css: 'css',
  scss: 'scss',
  less: 'less',
  python: 'py',
  php: 'php',
  java: 'java',
  go: 'go',
  rust: 'rs',
  c: 'c h',
  cpp: 'cpp hpp',
  swift: 'swift',
  kotlin: 'kt',
  dart: 'dart',
  lua: 'lua',
  bash: 'sh bash zsh',
  powershell: 'ps1',
  yaml: 'yaml yml',
  toml: 'toml',
  ini: 'ini conf config',
  xml: 'xml',
  sql: 'sql',
  markdown: 'md markdown',
  plaintext: 'txt log',
  dockerfile: 'dockerfile',
  ruby: 'rb',
  elixir: 'ex exs',
  erlang: 'erl',
  scala: 'scala',
  r: 'r',
  objectivec: 'm mm',
  perl: 'pl pm',
  groovy: 'groovy gradle',
  hcl: 'tf hcl',
};
/**
 * Turns the table round: 'yaml yml' under yaml gives yaml→yaml and yml→yaml. An ending listed
 * under two languages would go to the later one.
 */
const EXTENSION_TO_LANGUAGE = new Map(
  Object.entries(LANGUAGES).flatMap(([language, list]) =>
    [...words(list)].map((ending) => [ending, language] as const),
  ),
);

/** A name without a dot counts whole, as "Dockerfile" does. */
const extensionOf = (name: string) => name.slice(name.lastIndexOf('.') + 1).toLowerCase();

export const isImageFile = (path: string) => VIEWABLE_IMAGE_EXTENSIONS.has(extensionOf(displayName(path)));
export const isBinaryFile = (path: string) => BINARY_EXTENSIONS.has(extensionOf(displayName(path)));
/**
 * Needs the dot, so a file called just "md" is not Markdown.
 */
export const isMarkdownFile = (path: string) => /\.(?:md|mdown)$/i.test(path);
/**
 * Undefined for an ending that no language lists; callers need a fallback.
 */
export const languageOf = (path: string) => EXTENSION_TO_LANGUAGE.get(extensionOf(displayName(path)));

export function fileIcon(name: string): IconName {
  const extension = extensionOf(name);
  return TABLES.has(extension) ? 'table' : TEXTS.has(extension) ? 'log' : 'file';
}
