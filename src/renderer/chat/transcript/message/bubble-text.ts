import { type BubbleMessage, captionOf } from '../../rows/index.ts';

/** What a bubble says, without what its error box says anyway. */
export function bubbleText(msg: BubbleMessage): string {
  const text = captionOf(msg);
  if (msg.role === 'user') return text;
  if (msg.imageCountRecovery && text.trim() === msg.imageCountGuidance?.trim()) return '';
  return cleanLeakedToolTags(contentWithoutErrorEcho(text, msg.imageCountRecovery?.provider_error ?? msg.error));
}

/** The engine repeats an error as the answer's last paragraph. In or after code it may be the answer's own. */
function contentWithoutErrorEcho(content: string, error = ''): string {
  const alert = error.trim();
  if (!alert || !content.trimEnd().endsWith(alert)) return content;
  const prefix = content.trimEnd().slice(0, -alert.length);
  if (prefix === '') return '';
  return !/```|~~~/.test(prefix) && /\n[ \t]*\r?\n$/.test(prefix) ? prefix.trimEnd() : content;
}

/** Code comes first, so that a tag inside of it is passed over. */
const CODE_OR_TOOL_TAG =
  /```[\s\S]*?(?:```|$)|`[^`\n]*`|<([a-z]+(?:_[a-z]+)+|terminal|patch)>\s*\{[\s\S]{0,8192}?\}\s*<\/\1>/g;

/** Some models write a tool's call into their text. The step itself shows it. */
function cleanLeakedToolTags(text: string): string {
  return text.includes('</') ? text.replace(CODE_OR_TOOL_TAG, (found, tag) => (tag ? '' : found)) : text;
}

const APPROVAL_RE =
  /⚠️.{0,500}dangerous|requires? (?:your )?approval|\/approve.{0,500}\/deny|do you want (?:me )?to (?:proceed|continue|run|execute)/i;

/** Whether a reply asks for leave in its own words. */
export const asksForApproval = (content: string): boolean => APPROVAL_RE.test(content);
