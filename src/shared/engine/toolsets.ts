/** The engine's toolsets that the user can switch; each has a group in the `tools` catalog. */
export const TOOLSETS = [
  'web',
  'x_search',
  'browser',
  'terminal',
  'file',
  'code_execution',
  'computer_use',
  'vision',
  'image_gen',
  'video_gen',
  'tts',
  'skills',
  'memory',
  'session_search',
  'clarify',
  'delegation',
  'cronjob',
  'moa',
  'todo',
] as const;

/** What a messaging platform may use until it has a list of its own. */
export const DEFAULT_MESSAGING_PLATFORM_TOOLSETS: readonly string[] = [
  'clarify',
  'cronjob',
  'kanban',
  'memory',
  'messaging',
  'session_search',
  'skills',
  'todo',
  'tts',
  'vision',
  'web',
];

export interface Toolset {
  key: string;
  /** In the user's language, as the description is. */
  label: string;
  description: string;
  enabled: boolean;
}
