/**
 * The lines of an import's question, the gravest first: what can't be read, what runs, what works by itself, who may
 * command the agent, where prompts go, the keys, what the agent is told, and everything else.
 */
export const IMPORT_LINES = [
  'unreadable',
  'programs',
  'schedules',
  'orders',
  'addresses',
  'keys',
  'guidance',
  'settings',
] as const;
export type ImportLine = (typeof IMPORT_LINES)[number];

/** Whether a gateway does it unasked: an import starts one for it, and a second one elsewhere would do it again. */
export const worksAlone = ({ line }: { line: ImportLine }) => line === 'schedules' || line === 'orders';

/** One thing that the backup has otherwise than the agents here. */
export interface Difference {
  line: ImportLine;
  name: string;
  /** What it says, without the values of secrets. */
  detail?: string;
  /** The agent here has it, and the backup doesn't. */
  isMissing?: true;
  /** The agents that it concerns. */
  agents: string[];
}

/** What the user's yes holds for: this file, and the agents whose place it takes or that it adds. */
export interface AgreedImport {
  digest: string;
  replaced: string[];
  added: string[];
}

export interface ImportQuestion extends AgreedImport {
  differences: Difference[];
}
