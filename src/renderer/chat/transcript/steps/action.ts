/*
 * Chooses the words and the icon for a tool call. A table answers for nearly all tools by name;
 * two need a look at the arguments, `skill_view` for a linked file and `terminal` for its command.
 * A command gets a more telling label only if the whole of it fits one of a few strict patterns,
 * and the general one otherwise.
 */
import type { IconName } from '../../../ui/index.ts';
import type { ToolCallMessage } from '../../rows/index.ts';
import { recordOf } from './safe-text.ts';
import { skillReference } from './target.ts';

/** What each tool does in the user's words: a text below `chat.execution.action`, and its icon. */
const actions: Record<string, [action: string, icon: IconName]> = {
  skill_view: ['skillLoad', 'book'],
  skills_list: ['skillList', 'book'],
  read_file: ['read', 'file'],
  write_file: ['write', 'edit'],
  patch: ['patch', 'edit'],
  list_files: ['list', 'folder'],
  search_files: ['searchFiles', 'search'],
  web_search: ['search', 'search'],
  web_extract: ['extract', 'globe'],
  browser_navigate: ['navigate', 'globe'],
  browser_snapshot: ['snapshot', 'globe'],
  browser_click: ['click', 'globe'],
  browser_type: ['type', 'globe'],
  browser_press: ['press', 'globe'],
  browser_scroll: ['scroll', 'globe'],
  browser_back: ['back', 'globe'],
  browser_get_images: ['images', 'image'],
  browser_dialog: ['dialog', 'globe'],
  browser_console: ['console', 'globe'],
  browser_vision: ['screenshot', 'image'],
  vision_analyze: ['vision', 'image'],
  terminal: ['terminal', 'terminal'],
};

/** Nothing for a tool that isn't known. */
export function toolAction(call: ToolCallMessage): { key: string; icon: IconName } | undefined {
  // Tool names come from outside, so only the table's own entries count: a tool named
  // "constructor" would otherwise find what every object inherits.
  const known = Object.hasOwn(actions, call.name) ? actions[call.name] : undefined;
  if (!known) return undefined;
  const [usual, icon] = known;
  if (call.name === 'terminal') return { key: terminalAction(call), icon };
  return { key: call.name === 'skill_view' && skillReference(call).linked ? 'skillFile' : usual, icon };
}

/** Only commands that can do nothing else have a name of their own: a harmless label must not cover anything. */
const COMMANDS: [action: string, whole: RegExp][] = [
  ['terminalTest', /^(?:(?:npm|pnpm|yarn)(?: run)? test|(?:python3? -m )?pytest|vitest)$/],
  ['terminalTest', /^(?:npx |node_modules\/\.bin\/)?(?:vitest run|jest)$/],
  ['terminalGitStatus', /^git status$/],
  ['terminalRead', /^(?:cat|head|tail) (?!-)[\w./-]+$/],
  ['terminalNetwork', /^(?:curl|wget) https?:\/\/[A-Za-z\d.-]+(?::\d{1,5})?(?:\/[\w.~/-]*)?$/],
];

function terminalAction(call: ToolCallMessage): string {
  const { command } = recordOf(call.args);
  // Only printable ASCII up to 512 characters goes on. Line breaks and tabs end here, so a second
  // command on another line can't hide behind a known first one.
  if (typeof command !== 'string' || !/^[ -~]{1,512}$/.test(command)) return 'terminal';
  // "npm  run test " becomes "npm run test" and is told as a test.
  const plain = command.trim().replace(/ +/g, ' ');
  // The patterns are anchored at both ends: "git status" has its label, "git status && ls" falls
  // back to `terminal`.
  return COMMANDS.find(([, whole]) => whole.test(plain))?.[0] ?? 'terminal';
}
