import type { ToolCallMessage } from '../../rows/index.ts';
import { bounded, filename, host, recordOf, safeText } from './safe-text.ts';

const joined = (...parts: string[]) => parts.filter(Boolean).join(' · ');

/** The skill that a call reads, and whether it is one of the skill's further files. */
export function skillReference(call: ToolCallMessage): { target: string; linked: boolean } {
  const args = recordOf(call.args);
  const hasArgs = Object.keys(args).length > 0;
  const [name, path] = hasArgs ? [args.name, args.file_path] : (call.displayPreview ?? '').slice(0, 512).split(' → ');
  const file = filename(path, !hasArgs);
  return { target: safeText(joined(safeText(name), file)), linked: file !== '' };
}

/** What a step works on. Only what its tool is known to say there: a command line could hold anything. */
export function toolTarget(call: ToolCallMessage): string {
  const args = recordOf(call.args);
  const whole = call.displayPreview ?? '';
  const preview = whole.length > 512 ? `${whole.slice(0, 509)}...` : whole;
  switch (call.name) {
    case 'read_file':
    case 'write_file':
    case 'patch':
      return safeText(call.displayTarget) || filename(args.path) || filename(preview, true);
    case 'skill_view':
      return skillReference(call).target;
    case 'skills_list':
      return safeText(args.category) || safeText(preview);
    case 'browser_navigate':
      return host(args.url) || host(preview);
    case 'web_extract':
      return host(Array.isArray(args.urls) && args.urls[0]) || host(preview);
    case 'web_search':
      return safeText(args.query) || safeText(preview);
    case 'list_files':
      return filename(args.path);
    case 'search_files':
      return bounded(joined(safeText(args.pattern) || safeText(preview), filename(args.path)));
    default:
      return '';
  }
}
