import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { setLocale } from '../../i18n/index.ts';
import { DraftRuntime } from '../drafts/index.ts';
import type { ChatAttachment } from '../rows/index.ts';
import { ChatInput, type ChatInputProps, type ComposerHandle } from './index.ts';

const picture: ChatAttachment = {
  id: 'p',
  kind: 'image',
  name: 'p.png',
  mime: 'image/png',
  size: 1,
  dataUrl: 'data:image/png;base64,AA==',
};

function open(props: Partial<ChatInputProps> = {}) {
  setLocale('en');
  const draftBinding = new DraftRuntime().bindRun('r', 'default');
  const onSubmit = vi.fn();
  const handle: { current: ComposerHandle | null } = { current: null };
  const given = { draftBinding, onSubmit, readiness: { ok: true }, isLoading: false, ...props };
  render(<ChatInput ref={handle} canSubmit={() => true} onAbort={() => {}} {...given} />);
  const field = screen.getByRole<HTMLTextAreaElement>('textbox');
  return {
    draftBinding,
    onSubmit,
    handle,
    field,
    type: (value: string) => fireEvent.change(field, { target: { value } }),
  };
}

test('Enter sends, but not while an input method composes, and not with Shift', () => {
  const { field, type, onSubmit } = open();
  type('  nihao ');
  fireEvent.keyDown(field, { key: 'Enter', isComposing: true });
  fireEvent.keyDown(field, { key: 'Enter', keyCode: 229 });
  fireEvent.keyDown(field, { key: 'Enter', shiftKey: true });
  expect(onSubmit).not.toHaveBeenCalled();
  fireEvent.keyDown(field, { key: 'Enter' });
  fireEvent.keyDown(field, { key: 'Enter' });
  expect(onSubmit.mock.calls).toEqual([['nihao', []]]);
  expect(field.value).toBe('');
});

test('what can’t go out stays in the field, with the reason below it', () => {
  const { field, type, onSubmit } = open({
    readiness: { ok: false, code: 'MISSING_API_KEY', message: '', expectedEnvKey: 'ATLAS_KEY' },
  });
  type('hello');
  fireEvent.keyDown(field, { key: 'Enter' });
  expect([onSubmit.mock.calls.length, field.value]).toEqual([0, 'hello']);
  expect(screen.getByRole('status').textContent).toContain('ATLAS_KEY');
  expect(screen.getByRole('button', { name: 'Send' })).toHaveProperty('disabled', true);
});

test('an unsent message comes back, unless something was typed since', () => {
  const { handle, type, draftBinding } = open();
  handle.current?.restoreDraftIfEmpty('unsent', [picture]);
  expect(draftBinding.read()).toMatchObject({ text: 'unsent', attachments: [picture] });
  type('newer');
  handle.current?.restoreDraftIfEmpty('unsent', []);
  expect(draftBinding.read()?.text).toBe('newer');
});
