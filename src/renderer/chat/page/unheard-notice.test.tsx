/*
 * Renders the notice over two transcripts that both end in a tool call, one of them kept as
 * stopped, and looks for its text.
 */
import { render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { setLocale, t } from '../../i18n/index.ts';
import type { ChatMessage } from '../rows/index.ts';
import { createTranscript } from '../transport/index.ts';
import { keepStoppedStep } from './kept-stop.ts';
import { UnheardNotice } from './unheard-notice.tsx';

test('a step may wait for an answer, unless its user has stopped it', () => {
  setLocale('en');
  const step = (callId: string): ChatMessage[] => [
    { id: 'asked', role: 'user', content: 'Read it' },
    { id: callId, role: 'agent', kind: 'tool_call', callId, name: 'terminal', args: '' },
  ];
  keepStoppedStep(step('one'));
  render(<UnheardNotice transcript={createTranscript(step('one'))} onStop={vi.fn()} />);
  expect(screen.queryByText(t('chat.mayAsk'))).toBeNull();
  // The first notice is still mounted. `getByText` fails on two matches as well as on none, so
  // exactly one of them may show.
  render(<UnheardNotice transcript={createTranscript(step('two'))} onStop={vi.fn()} />);
  screen.getByText(t('chat.mayAsk'));
});
