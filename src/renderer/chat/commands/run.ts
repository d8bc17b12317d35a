import { t } from '../../i18n/index.ts';
import { isModelOutageNotSubmitted, type ModelOutageNotSubmitted } from '../failures/index.ts';
import {
  asideRow,
  type BubbleMessage,
  type ChatAttachment,
  type ChatTurn,
  createTurn,
  insertAt,
  isBubbleMessage,
} from '../rows/index.ts';
import type { DashboardChatTransport, SlashOutcome, Transcript } from '../transport/index.ts';
import type { CatalogSource } from './catalog-source.ts';
import { handleSlashCommand } from './dispatch.ts';
import type { ParsedCommand } from './parse.ts';
import type { CommandHost } from './types.ts';

interface CommandDeps {
  transcript: Transcript;
  turnUnderWay(): ChatTurn | null;
  catalog: CatalogSource;
  host(): CommandHost;
  transport(): Pick<DashboardChatTransport, 'enabled' | 'execSlash' | 'runBackground'>;
  /** Gives a test whether the user, and the chat, are still those of this moment. */
  lease(): () => boolean;
  giveBack(text: string, attachments: readonly ChatAttachment[]): void;
}

/** Commands and side questions in the transcript. They stand beside the turns, so they work in the middle of one. */
export function createCommands({ transcript, turnUnderWay, catalog, host, transport, lease, giveBack }: CommandDeps) {
  function add(row: Pick<BubbleMessage, 'id' | 'role' | 'content' | 'isSlashLoader'>): void {
    transcript.update((rows) => [...rows, asideRow(row, turnUnderWay())]);
  }

  function remove(...ids: string[]): void {
    transcript.update((rows) => rows.filter((row) => !ids.includes(row.id)));
  }

  /** Shows the answer in place of its loader, else right below its question, however long it took. */
  function answer(id: string, content: string, questionId: string): void {
    const rows = transcript.rows();
    const at = rows.findIndex((row) => row.id === id);
    const asked = rows.findIndex((row) => row.id === questionId);
    const question = rows[asked];
    if (at !== -1) {
      const { isSlashLoader: _, ...loader } = rows[at] as BubbleMessage;
      transcript.update(() => rows.with(at, { ...loader, content }));
    } else if (question && isBubbleMessage(question)) {
      const row = { ...asideRow({ id, role: 'agent', content }, null), aside: question.aside };
      transcript.update(() => insertAt(rows, asked + 1, [row]));
    } else add({ id, role: 'agent', content });
  }

  const errorLine = (message: string) => t('turns.commands.error', undefined, { message });

  async function executeAgentSlash(command: string, sys: (text: string) => void): Promise<SlashOutcome> {
    const { enabled, execSlash } = transport();
    return enabled ? execSlash(command, sys) : { kind: 'error', message: t('turns.commands.needsGateway') };
  }

  return {
    /** Gives the prompt that the command stands for, if it does: sending that is the caller's part. */
    async runCommand(command: ParsedCommand, attachments: readonly ChatAttachment[]): Promise<string | undefined> {
      const isCurrent = lease();
      const { rawInput, normalizedName } = command;
      const { userId, turnId } = createTurn('slash');
      const answerId = `slash-${turnId}`;
      const known = catalog.get().resolve(normalizedName);
      if (known?.target !== 'desktop' || !known.uiAction) add({ id: userId, role: 'user', content: rawInput });
      if (!known || known.target === 'agent') {
        add({
          id: answerId,
          role: 'agent',
          content: t('turns.commands.running', undefined, { command: rawInput }),
          isSlashLoader: true,
        });
      }
      // It may be a skill that the engine has and this chat hasn't heard of, and the help lists those too.
      if (!known) await catalog.load(true);
      else if (known.name === 'help') await catalog.load(false);
      if (!isCurrent()) return undefined;

      const context = { ...host(), attachments, commands: catalog.get().commands, executeAgentSlash };
      const result = await handleSlashCommand(command, catalog.get(), context);
      if (!isCurrent()) return undefined;
      const said = result.type === 'error' ? errorLine(result.message) : result.output;
      if (said) answer(answerId, said, userId);
      else remove(answerId);

      if (result.type === 'prompt') {
        remove(userId); // Its turn brings the row.
        return result.prompt;
      }
      if (result.type === 'error' || attachments.length > 0)
        giveBack(result.type === 'error' ? rawInput : '', attachments);
      return undefined;
    },

    /** Asks the engine something that stays out of the conversation's context. */
    async askAside(question: string): Promise<ModelOutageNotSubmitted | undefined> {
      const isCurrent = lease();
      const { userId, turnId } = createTurn('user-btw');
      add({ id: userId, role: 'user', content: `💭 ${question}` });
      const outcome = await transport().runBackground(question);
      if (!isCurrent()) return undefined;
      if (isModelOutageNotSubmitted(outcome)) {
        remove(userId); // It waits in the queue.
        return outcome;
      }
      if ('error' in outcome) {
        answer(`slash-${turnId}`, errorLine(outcome.error), userId);
        giveBack(`/btw ${question}`, []);
      }
      return undefined;
    },
  };
}
