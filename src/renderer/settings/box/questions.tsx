/*
 * Gathers the questions that a snapshot raises about its MCP servers and models, and puts them in
 * one warning banner with a single button that allows them together. The unread check calls
 * questionsOf too, so the dot and the banner go by the same list.
 */
import type { BoxMcpRow, BoxQuestion, BoxSnapshot } from '../../../shared/boxes/snapshot.ts';
import { Banner, Button } from '../../ui/index.ts';
import type { Box } from './use-box.ts';
import { useWords } from './words.ts';

interface Asked {
  kind: 'model' | Exclude<BoxMcpRow['type'], 'unknown'>;
  name: string;
  question?: BoxQuestion;
}

/**
 * Servers come before models. One of type 'unknown' is left out even if it has a question, so its
 * id isn't sent with the consent. Two servers, one of them unknown, and one model, each with a
 * question, give two entries.
 */
export function questionsOf({ models, mcpServers = [] }: BoxSnapshot): (Asked & { question: BoxQuestion })[] {
  const rows: Asked[] = [
    ...mcpServers.flatMap(({ type, displayName, question }) =>
      type === 'unknown' ? [] : { kind: type, name: displayName, question },
    ),
    ...models.map(({ displayName, question }) => ({ kind: 'model' as const, name: displayName, question })),
  ];
  return rows.flatMap(({ question, ...row }) => (question ? { ...row, question } : []));
}

/** All that the box would newly run or send somewhere, under one answer. Without one, what was allowed goes on. */
export function Questions({ box }: { box: Box }) {
  const { say } = useWords();
  const { snapshot, contextId } = box.status;
  const asked = snapshot ? questionsOf(snapshot) : [];
  if (asked.length === 0 || !contextId) return null;
  // These are the ids of the questions listed in this render, so the answer doesn't cover one that
  // a later snapshot adds.
  const ids = asked.map(({ question }) => question.id);
  return (
    <Banner
      tone="warn"
      className="asks"
      actions={
        <Button {...box.action('allow', () => window.ostrelAPI.allowIntranet(contextId, ids))}>
          {say('allow', { count: asked.length })}
        </Button>
      }
    >
      <strong>{say('asks')}</strong>
      <ul>
        {asked.map(({ kind, name, question }) => (
          <li key={question.id}>
            <bdi>{name}</bdi>
            <span className="note soft">
              {`${say(question.isChange ? 'asksChanged' : 'asksNew')} · ${say(`asksFor.${kind}`)} `}
              {question.address && <span className="code">{question.address}</span>}
            </span>
          </li>
        ))}
      </ul>
      <p className="soft">{say('asksHint')}</p>
    </Banner>
  );
}
