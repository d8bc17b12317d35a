/*
 * Turns a picked element into a request for the draft: its markup is indented, cut to a limit and
 * put into a Markdown code block. `format` walks the parsed nodes recursively and ends each with a
 * line break.
 */
import type { InspectResult } from './inspector.ts';

const LONGEST_MARKUP = 20_000;
const VOID_ELEMENTS = new Set('area base br col embed hr img input link meta param source track wbr'.split(' '));

/** One node a line, indented. Parsed in a template: nothing loads there, and a table's row keeps its tags. */
function prettyPrintHTML(html: string): string {
  const template = document.createElement('template');
  template.innerHTML = html;
  return (
    [...template.content.childNodes]
      .map((node) => format(node, ''))
      .join('')
      .trim() || html
  );
}

function format(node: Node, indent: string): string {
  if (node.nodeType === Node.COMMENT_NODE) return `${indent}<!--${node.textContent}-->\n`;
  if (node.nodeType === Node.TEXT_NODE) return node.textContent?.trim() ? `${indent}${node.textContent.trim()}\n` : '';
  if (!(node instanceof Element)) return '';
  const tag = node.tagName.toLowerCase();
  const opening = `${indent}<${tag}${[...node.attributes].map(({ name, value }) => ` ${name}="${value}"`).join('')}>`;
  if (VOID_ELEMENTS.has(tag)) return `${opening}\n`;
  const children = [...node.childNodes];
  // An element that is empty or holds a single text stays on one line.
  if (children.length <= 1 && children.every((child) => child.nodeType === Node.TEXT_NODE)) {
    return `${opening}${node.textContent.trim()}</${tag}>\n`;
  }
  return `${opening}\n${children.map((child) => format(child, `${indent}  `)).join('')}${indent}</${tag}>\n`;
}

/** What a picked element adds to the draft. Nothing in its markup can end the code block. */
export function inspectionRequest({ tagName, outerHTML }: InspectResult): string {
  const pretty = prettyPrintHTML(outerHTML);
  // Trimmed whitespace can bring a long original below the limit, and it is still marked as cut.
  const isCut = pretty.length > LONGEST_MARKUP || outerHTML.length > LONGEST_MARKUP;
  // The cut may split a surrogate pair; `toWellFormed` replaces the half that is left.
  const markup = isCut ? `${pretty.slice(0, LONGEST_MARKUP).toWellFormed()}\n<!-- … -->` : pretty;
  // One backtick more than the longest run inside, and at least three: a run of three gives a
  // fence of four.
  const fence = '`'.repeat(Math.max(2, ...(markup.match(/`+/g) ?? []).map((run) => run.length)) + 1);
  const name = tagName.replaceAll('`', '').slice(0, 100);
  return `Here is the HTML for the \`<${name}>\` component to debug:\n${fence}html\n${markup}\n${fence}`;
}
