/*
 * Colours code in a worker, so that tokenizing a long piece doesn't block the page. A message
 * carries code and a language; the language is turned into a key of the grammar table, its grammar
 * is imported, and the one shared highlighter splits the code into lines of text and colour. The
 * reply carries the request's id, and null for lines where the language is unknown or something
 * fails.
 */
import { createCssVariablesTheme, createHighlighterCore, type HighlighterCore, type LanguageInput } from 'shiki/core';
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript';
import type { CodeToken, HighlightReply, HighlightRequest } from './highlight.ts';

/**
 * Each grammar is imported only when its language is first asked for. The key is also passed to
 * Shiki as `lang`, so it has to be a name or alias under which the imported grammar registers
 * itself.
 */
const grammars: Record<string, () => Promise<{ default: LanguageInput }>> = {
  bash: () => import('shiki/langs/shellscript.mjs'),
  c: () => import('shiki/langs/c.mjs'),
  cpp: () => import('shiki/langs/cpp.mjs'),
  csharp: () => import('shiki/langs/csharp.mjs'),
  css: () => import('shiki/langs/css.mjs'),
  dart: () => import('shiki/langs/dart.mjs'),
  diff: () => import('shiki/langs/diff.mjs'),
  docker: () => import('shiki/langs/docker.mjs'),
  elixir: () => import('shiki/langs/elixir.mjs'),
  erlang: () => import('shiki/langs/erlang.mjs'),
  go: () => import('shiki/langs/go.mjs'),
  groovy: () => import('shiki/langs/groovy.mjs'),
  hcl: () => import('shiki/langs/hcl.mjs'),
  html: () => import('shiki/langs/html.mjs'),
  ini: () => import('shiki/langs/ini.mjs'),
  java: () => import('shiki/langs/java.mjs'),
  javascript: () => import('shiki/langs/javascript.mjs'),
  json: () => import('shiki/langs/json.mjs'),
  kotlin: () => import('shiki/langs/kotlin.mjs'),
  less: () => import('shiki/langs/less.mjs'),
  lua: () => import('shiki/langs/lua.mjs'),
  markdown: () => import('shiki/langs/markdown.mjs'),
  'objective-c': () => import('shiki/langs/objective-c.mjs'),
  perl: () => import('shiki/langs/perl.mjs'),
  php: () => import('shiki/langs/php.mjs'),
  powershell: () => import('shiki/langs/powershell.mjs'),
  python: () => import('shiki/langs/python.mjs'),
  r: () => import('shiki/langs/r.mjs'),
  ruby: () => import('shiki/langs/ruby.mjs'),
  rust: () => import('shiki/langs/rust.mjs'),
  scala: () => import('shiki/langs/scala.mjs'),
  scss: () => import('shiki/langs/scss.mjs'),
  sql: () => import('shiki/langs/sql.mjs'),
  swift: () => import('shiki/langs/swift.mjs'),
  toml: () => import('shiki/langs/toml.mjs'),
  tsx: () => import('shiki/langs/tsx.mjs'),
  typescript: () => import('shiki/langs/typescript.mjs'),
  xml: () => import('shiki/langs/xml.mjs'),
  yaml: () => import('shiki/langs/yaml.mjs'),
};

/**
 * Keys are in lower case because `highlightCode` lowers the language before it posts it, and each
 * value must be a key of `grammars`: "YML" arrives as "yml" and becomes "yaml".
 */
const otherNames: Record<string, string> = {
  'c#': 'csharp',
  'c++': 'cpp',
  cs: 'csharp',
  dockerfile: 'docker',
  golang: 'go',
  js: 'javascript',
  jsonc: 'json',
  jsx: 'tsx',
  kt: 'kotlin',
  md: 'markdown',
  mjs: 'javascript',
  objectivec: 'objective-c',
  patch: 'diff',
  ps1: 'powershell',
  py: 'python',
  rb: 'ruby',
  rs: 'rust',
  sh: 'bash',
  shell: 'bash',
  svg: 'xml',
  ts: 'typescript',
  yml: 'yaml',
  zsh: 'bash',
};

/**
 * The promise is kept, not its result, so requests that come while the highlighter is being made
 * wait for the same one.
 */
let highlighter: Promise<HighlighterCore> | undefined;

async function highlight(code: string, language: string): Promise<CodeToken[][] | null> {
  const name = otherNames[language] ?? language;
  // `hasOwn` keeps out names that objects inherit, such as "toString", which would otherwise pass
  // for a grammar.
  const grammar = Object.hasOwn(grammars, name) ? grammars[name] : undefined;
  if (!grammar) return null;
  highlighter ??= createHighlighterCore({
    themes: [createCssVariablesTheme({ variablePrefix: '--code-' })],
    engine: createJavaScriptRegexEngine({ forgiving: true }),
  });
  const shiki = await highlighter;
  const { default: definition } = await grammar();
  // Must be done before tokenizing, which throws for a language that isn't loaded.
  await shiki.loadLanguage(definition);
  // The first line also pays for preparing the grammar; out of time, all of it would get the colour of its first word.
  const lines = shiki.codeToTokensBase(code, { lang: name, theme: 'css-variables', tokenizeTimeLimit: 5000 });
  // Only text and colour are posted back. The colours are CSS variables, so the page's styles
  // decide what they look like.
  return lines.map((line) => line.map(({ content, color }) => [content, color ?? '']));
}

// Calls overlap at each `await`, so a short piece may be answered before a longer one sent
// earlier; the id tells them apart.
addEventListener('message', async ({ data }: MessageEvent<HighlightRequest>) => {
  // A grammar that fails leaves the code as it is: plain.
  const lines = await highlight(data.code, data.language).catch(() => null);
  postMessage({ id: data.id, lines } satisfies HighlightReply);
});
