import { isDeepStrictEqual } from 'node:util';
import { isMapping } from './document.ts';
import { expectedDocument, readsAs } from './expected.ts';
import { insertField, removeField } from './flow.ts';
import { atPath, lineEnd, lineStart, parseNodes, type YamlNode, type YamlPath } from './nodes.ts';
import { newlineOf, renderBlock, renderInline } from './render.ts';

export interface YamlEditOptions {
  /** Edits a block sequence at its end and a flow mapping field by field, instead of replacing them. */
  preserveCollectionLayout?: boolean;
  /** Replaces a mapping that is written in braces on one line whole, instead of merging it field by field. */
  replaceInlineMapping?: boolean;
}

/**
 * Sets or, without a value, removes the node at the path and leaves every other character as it is.
 * The result was parsed and found to be exactly the document that was meant; whatever can't be done so is refused
 * by an error, and the caller keeps the text it had.
 */
export function editYamlNode(text: string, path: YamlPath, value: unknown, options: YamlEditOptions = {}): string {
  if (path.length === 0 || path.some((key) => ['__proto__', 'constructor', 'prototype'].includes(String(key)))) {
    throw new Error('不支持的 YAML 路径');
  }
  const root = parseNodes(text);
  const target = atPath(root, path);
  if (target ? isDeepStrictEqual(target.value, value) : value === undefined) return text;

  const parentPath = path.slice(0, -1);
  const parent = atPath(root, parentPath);
  const key = path.at(-1) as string | number;
  const verified = (...candidates: (string | undefined)[]) => {
    const expected = expectedDocument(root?.value, path, value);
    const edited = candidates.find((candidate) => candidate !== undefined && readsAs(candidate, expected));
    if (edited === undefined) throw new Error('YAML 窄修改核对失败');
    return edited;
  };

  if (!parent || parent.value === null) {
    if (path.length === 1)
      return verified(insertLines(text, text.length, renderBlock({ [key]: value }, 0, newlineOf(text))));
    return editYamlNode(text, parentPath, typeof key === 'number' ? [value] : { [key]: value });
  }
  if (!target) return verified(...insertions(text, parent, key, value, options));
  if (value !== undefined) {
    return replaceInParts(text, path, target, value, options) ?? verified(...replacements(text, parent, target, value));
  }
  if (
    parent.children.length === (parent.kind === 'mapping' ? 2 : 1) &&
    parentPath.length > 0 &&
    !keepsBraces(parent, options)
  ) {
    return editYamlNode(text, parentPath, parent.kind === 'mapping' ? {} : []);
  }
  return verified(removal(text, parent, target, options));
}

function keepsBraces(parent: YamlNode, options: YamlEditOptions): boolean {
  return Boolean(options.preserveCollectionLayout) && parent.flow && parent.kind === 'mapping';
}

/** Changes a collection by its members where that keeps more of the user's layout; nothing where it doesn't. */
function replaceInParts(
  text: string,
  path: YamlPath,
  target: YamlNode,
  value: unknown,
  options: YamlEditOptions,
): string | undefined {
  const old = target.value;
  if (
    options.preserveCollectionLayout &&
    target.kind === 'sequence' &&
    !target.flow &&
    Array.isArray(old) &&
    Array.isArray(value)
  ) {
    if (value.length > 0 && isDeepStrictEqual(value.slice(0, -1), old)) {
      return editYamlNode(text, [...path, old.length], value.at(-1), options);
    }
    if (isDeepStrictEqual(old.slice(0, -1), value))
      return editYamlNode(text, [...path, value.length], undefined, options);
  }
  if (target.kind !== 'mapping' || !isMapping(old) || !isMapping(value) || Object.keys(value).length === 0)
    return undefined;
  const onOneLine = target.flow && !text.slice(target.content, target.end).includes('\n');
  if (options.replaceInlineMapping && onOneLine) return undefined;
  const { preserveCollectionLayout } = options;
  return [...new Set([...Object.keys(old), ...Object.keys(value)])].reduce(
    (edited, key) => editYamlNode(edited, [...path, key], value[key], { preserveCollectionLayout }),
    text,
  );
}

/** Takes a key's value away and leaves the key, for a header whose defaults are to hold again. */
export function emptyYamlNode(text: string, path: YamlPath): string {
  const root = parseNodes(text);
  const target = atPath(root, path);
  if (!target) return text;
  const expected = expectedDocument(root?.value, path, null);
  const edited = [besideKey(text, target, ''), inPlace(text, target, '')].find((it) => it && readsAs(it, expected));
  if (edited === undefined) throw new Error('YAML 窄修改核对失败');
  return edited;
}

function replacements(text: string, parent: YamlNode, target: YamlNode, value: unknown): (string | undefined)[] {
  const source = renderInline(value);
  const isEmpty = target.start === target.end;
  if (isEmpty && !parent.flow && typeof value === 'object' && value !== null && Object.keys(value).length > 0) {
    const lines = renderBlock(value, column(text, parent.content) + 2, newlineOf(text));
    return [insertLines(text, lineEnd(text, target.end), lines), inPlace(text, target, source)];
  }
  return [besideKey(text, target, source), inPlace(text, target, source)];
}

function inPlace(text: string, target: YamlNode, source: string): string {
  if (source === '') return text.slice(0, target.from) + text.slice(target.end);
  const gap = target.start === target.from ? ' ' : '';
  return text.slice(0, target.start) + gap + source + text.slice(target.end);
}

/** For a block that stands below its key: the new value goes beside the key, and the block's lines go away. */
function besideKey(text: string, target: YamlNode, source: string): string | undefined {
  const firstLine = lineStart(text, target.start);
  if (target.flow || !target.kind || target.kind === 'scalar' || firstLine <= target.from) return undefined;
  const key = text.slice(0, target.from) + (source && ` ${source}`);
  return key + text.slice(target.from, firstLine) + text.slice(lineEnd(text, target.end));
}

function removal(text: string, parent: YamlNode, target: YamlNode, options: YamlEditOptions): string {
  if (keepsBraces(parent, options)) return removeField(text, parent, target);
  if (parent.flow) throw new Error('流式容器撤回需人工确认');
  const end = lineEnd(text, target.end);
  // The dash may stand on a line above its item.
  if (parent.kind === 'sequence') return text.slice(0, lineStart(text, target.from)) + text.slice(end);
  const at = parent.children.indexOf(target);
  const key = parent.children[at - 1] as YamlNode;
  const next = parent.children[at + 1];
  const line = lineStart(text, key.start);
  // The first key of a list item shares its line with the dash, which the next key then takes over.
  if (next && text.slice(line, key.start).trim()) return text.slice(0, key.start) + text.slice(next.start);
  return text.slice(0, line) + text.slice(end);
}

function insertions(
  text: string,
  parent: YamlNode,
  key: string | number,
  value: unknown,
  options: YamlEditOptions,
): string[] {
  const newline = newlineOf(text);
  // An indented comment below would get into a text of several lines, so such a text may have to stand on one.
  const added = (member: unknown, onOneLine: string) => {
    const indent = column(text, parent.content);
    const lines = [renderBlock(member, indent, newline), ' '.repeat(indent) + onOneLine + newline];
    return lines.map((it) => insertLines(text, lineEnd(text, parent.end), it));
  };
  if (parent.kind === 'sequence') {
    if (key !== parent.children.length) throw new Error('无效的 YAML 序列位置');
    if (parent.children.length === 0) {
      const line = text.slice(lineStart(text, parent.start));
      const indent = line.length - line.trimStart().length + 2;
      const item = renderBlock([value], indent, newline).slice(0, -newline.length);
      const [head, tail] = [text.slice(0, parent.start), text.slice(parent.end)];
      return [head.trimEnd() + newline + item + tail, head + renderInline([value]) + tail];
    }
    if (parent.flow) throw new Error('不支持向非空 flow provider 序列追加');
    return added([value], `- ${renderInline(value)}`);
  }
  if (parent.kind !== 'mapping') throw new Error('YAML 父节点不是容器');
  if (parent.flow) return [insertField(text, parent, key, value, options.preserveCollectionLayout ? ',' : ', ')];
  return added({ [key]: value }, `${renderInline(String(key))}: ${renderInline(value)}`);
}

function insertLines(text: string, at: number, lines: string): string {
  const gap = at > 0 && text[at - 1] !== '\n' ? newlineOf(text) : '';
  return text.slice(0, at) + gap + lines + text.slice(at);
}

function column(text: string, at: number): number {
  const start = lineStart(text, at);
  return at - start - (text[start] === '\uFEFF' ? 1 : 0);
}
