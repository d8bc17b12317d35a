/**
 * What a backup would run or send to, and the agent doesn't have yet: the command that prints keys or a job's script, an
 * MCP server, a plugin, an address that gets prompts, a contact who may command the agent, a variable that steers
 * programs, or a file that can't be read to find out.
 */
export const NEWCOMER_KINDS = ['command', 'server', 'plugin', 'address', 'contact', 'variable', 'unread'] as const;

export interface Newcomer {
  kind: (typeof NEWCOMER_KINDS)[number];
  /** As it can be shown, with keys masked. */
  text: string;
  /** The agents that would get it. */
  agents: string[];
}

/** What the user agrees to before an import changes anything. */
export interface ImportQuestion {
  replaced: string[];
  added: string[];
  newcomers: Newcomer[];
}
