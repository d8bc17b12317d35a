/*
 * Cuts the raw text of calls and results down to short labels, tool names, positions and durations
 * for display. The functions work on strings alone and share no state. A child's args are read as
 * "goal (2/3) · tool — preview", and different functions take out different parts. A missing
 * position, tool or summary comes back as undefined or an empty string, so that callers can fall
 * back.
 */
import { fieldsOf, jsonOf } from '../../../shared/record.ts';
import { t } from '../../i18n/index.ts';

const CONTROLS = /[\p{Cc}\u202a-\u202e\u2066-\u2069]/gu;
const SUMMARY_CHARS = 100;

/** The first line of a task's text, without anything that could be a credential. */
export function taskName(text: string, locale?: string): string {
  const mask = t('chat.delegation.redacted', locale);
  // The bearer rule must run before the key rule: in "token: Bearer abc" the key rule alone would
  // take "Bearer" for the value and leave "abc" readable.
  return (text.split(/\r?\n/, 1)[0] ?? '')
    .replace(CONTROLS, ' ')
    .trim()
    .replace(/bearer\s+\S+/gi, `Bearer ${mask}`)
    .replace(/\b((?:api[_-]?key|token|password|secret|cookie)\s*[:=]\s*)[^&\s]+/gi, `$1${mask}`)
    .replace(/\bsk-[\w-]+\b/gi, mask)
    .replace(/\b[\w-]{32,}\b/g, mask);
}

/** A child's row says: its goal, "(2/3)" in a batch, and after " · " what it is at. */
export function childTaskName(args: string, locale?: string): string {
  return taskName((args.split(' · ', 1)[0] ?? '').replace(/ \(\d+\/\d+\)$/, ''), locale);
}

export function childTaskPosition(args: string): { taskIndex: number; taskTotal: number } | undefined {
  const [, place, total] = /\((\d+)\/(\d+)\)(?=\s*·|$)/.exec(args) ?? [];
  // Without a match both numbers are NaN and fail the comparisons below. "(2/3)" gives index 1 of
  // 3, while "(0/3)" and "(4/3)" give undefined.
  const position = { taskIndex: Number(place) - 1, taskTotal: Number(total) };
  return position.taskIndex >= 0 && position.taskIndex < position.taskTotal ? position : undefined;
}

export function safeToolName(args: string): string {
  // Text that no " — " follows is not taken for a tool.
  const [tool = '', preview] = (args.split(' · ')[1] ?? '').split(' — ');
  return preview !== undefined && /^[a-z][\w.-]{0,40}$/i.test(tool.trim()) ? tool.trim() : '';
}

/** The goals that a call names, if they are as many as were dispatched. */
export function dispatchedGoalLabels(args: string, count: number, locale?: string): string[] {
  const { tasks } = fieldsOf(jsonOf(args));
  if (!Array.isArray(tasks) || tasks.length !== count) return [];
  // A task without a goal keeps an empty string, so that labels stay at the index of their task.
  return tasks.map((task) => (typeof task?.goal === 'string' ? taskName(task.goal, locale) : ''));
}

const COMPLETION_WORD = /^(?:任务已?完成|已完成任务|task completed|done)(?:[!！.。:：—\-\s]+|$)/i;
const NOTHING_USED = /^(?:无需|无须|(?:未|没有)(?:使用|访问)).*(?:文件|网络|操作|工具)/;
const LOCATION = /https?:\/\/|(?:^|\s)[/~.]|[a-z]:\\/i;
const STATISTICS = /^\d+(?:\.\d+)?s(?:\s*·\s*(?:\d+→\d+\s+tok|\d+\s+calls))*$/i;
const BEGINS_WITH_TIME = /^\d+(?:\.\d+)?s(?:\s|$)/;
const CREDENTIAL_WORD = /\b(?:api[_-]?key|token|secret|password|cookie)\b/i;

/** The first line of a result that says something, and is safe to show. */
export function safeResultSummary(content: string, locale?: string): string | undefined {
  for (const given of content.split(/\r?\n/)) {
    const plain = given.replace(/\*\*|__/g, '').trim();
    const line = plain.replace(COMPLETION_WORD, '').trim();
    if (line === '' || (line !== plain && NOTHING_USED.test(line))) continue;
    // Statistics must be tested before the time: "12.5s · 3 calls" is skipped and the search goes
    // on, while "12s of waiting" ends it.
    if (LOCATION.test(line) || STATISTICS.test(line)) continue;
    if (BEGINS_WITH_TIME.test(line) || CREDENTIAL_WORD.test(line)) return undefined;
    // Spreading cuts by code points, so no surrogate pair is split.
    return [...taskName(line, locale)].slice(0, SUMMARY_CHARS).join('');
  }
  return undefined;
}

export function resultDurationSeconds(content: string): number | undefined {
  const [first = '', ...more] = content.split(/\r?\n/);
  // The first of several lines is passed over, so a time named in it is not taken for the
  // duration.
  const statistics = more.length > 0 ? more.join(' ') : BEGINS_WITH_TIME.test(first) ? first : '';
  const seconds = /\b(\d+(?:\.\d+)?)s\b/.exec(statistics)?.[1];
  return seconds === undefined ? undefined : Number(seconds);
}
