/*
 * Checks how drafts behave through the bindings that a runtime hands out for a run and a profile.
 * Writes carry the revision they were based on, so the tests follow that number closely: a real
 * change raises it, and an outdated one is refused. Other tests switch connections, move a draft
 * between sessions and close runs, to see which text survives and where.
 */
import { expect, test, vi } from 'vitest';
import type { ChatAttachment } from '../../../shared/chat/attachment.ts';
import { putInFrontOfLeft } from './commit.ts';
import { DraftRuntime } from './runtime.ts';

const note: ChatAttachment = { id: '1', kind: 'text-file', name: 'a.txt', mime: 'text/plain', size: 1, text: 'a' };

/**
 * Writes at the current revision, so it works on a new or an existing draft. A new draft stands at
 * revision 1 afterwards, the number that tests below pass literally.
 */
function typed(runtime: DraftRuntime, text: string, runId = 'run-1') {
  const binding = runtime.bindRun(runId, 'default');
  binding.update({ text }, binding.read()?.revision ?? 0);
  return binding;
}

test('a writer that started before the draft changed writes nothing', () => {
  const binding = typed(new DraftRuntime(), 'first');
  const before = binding.read()?.revision ?? 0;
  binding.update({ text: 'second' }, before);
  // The second write raised the revision, so both attempts are late. Permission to replace the
  // text does not get past that check.
  expect(binding.update({ attachments: [note] }, before).status).toBe('stale');
  expect(binding.prepare('third', before, true).status).toBe('stale');
  expect(binding.read()).toMatchObject({ text: 'second', attachments: [] });
});

test('an equal draft stays as it is, revision included', () => {
  const binding = typed(new DraftRuntime(), 'text');
  binding.update({ attachments: [note] }, 1);
  const before = binding.read();
  // The attachment is a copy, so equality goes by content and not by identity.
  expect(binding.update({ text: 'text', attachments: [{ ...note }] }, 2).status).toBe('unchanged');
  // The very same object must come back, not just an equal one.
  expect(binding.read()).toBe(before);
});

test('a prepared text replaces another only when that is allowed, and never the attachments', () => {
  const binding = typed(new DraftRuntime(), 'mine');
  binding.update({ attachments: [note] }, 1);
  // A refused prepare leaves the revision alone, which is why the next two calls can pass 2 again.
  expect(binding.prepare('theirs', 2).status).toBe('conflict');
  expect(binding.prepare('mine', 2).status).toBe('unchanged');
  expect(binding.prepare('theirs', 2, true).status).toBe('prepared');
  expect(binding.read()).toMatchObject({ text: 'theirs', attachments: [note] });
});

test('only the handle itself gives access', () => {
  const runtime = new DraftRuntime();
  const { target } = typed(runtime, 'x');
  // The copy has equal fields and still opens nothing: the store goes by the identity of the
  // target.
  expect(runtime.store.read({ ...target })).toBeUndefined();
});

test('each connection has its own drafts, which come back with it', () => {
  const onOccupancy = vi.fn();
  // Two empty objects suffice, as connections are told apart by identity.
  const [home, remote] = [{}, {}];
  const runtime = new DraftRuntime(onOccupancy, home);
  const old = typed(runtime, 'for home');
  const listener = vi.fn();
  old.subscribe(listener);

  runtime.changeConnection(remote);
  expect(old.read()).toBeUndefined();
  // The old binding is refused for its target, although the revision it passes is the right one.
  expect(old.update({ text: 'late' }, 1).status).toBe('target-invalid');
  expect(runtime.bindRun('run-1', 'default').read()?.text).toBe('');

  runtime.changeConnection(home);
  expect(runtime.bindRun('run-1', 'default').read()?.text).toBe('for home');
  // Occupied when typed, free when the connection is left, occupied again on return. The empty
  // draft on the other connection reports nothing.
  expect(onOccupancy.mock.calls).toEqual([
    ['run-1', true],
    ['run-1', false],
    ['run-1', true],
  ]);
  // Subscribed after the typing, so the two calls stem from what followed it.
  expect(listener).toHaveBeenCalledTimes(2);

  runtime.changeConnection();
  expect(runtime.bindRun('run-1', 'default').read()?.text).toBe('');
});

test('a message that comes back after its connection was left stands in that one’s draft, not in the one that is shown', () => {
  const [home, remote] = [{}, {}];
  const runtime = new DraftRuntime(undefined, home);
  const old = typed(runtime, 'typed since');
  const back = [{ text: 'sent', attachments: [note] }];
  // While its connection is still the one shown, this way of writing refuses, and the text at the
  // end holds "sent" only once.
  expect(putInFrontOfLeft(old, back)).toBe(false);
  runtime.changeConnection(remote);
  expect(putInFrontOfLeft(old, back)).toBe(true);
  expect(runtime.bindRun('run-1', 'default').read()?.text).toBe('');
  runtime.changeConnection(home);
  expect(runtime.bindRun('run-1', 'default').read()).toMatchObject({
    text: 'sent\n\ntyped since',
    attachments: [note],
  });
});

test('a draft that moves to another session keeps its text and expires what was prepared', () => {
  const binding = typed(new DraftRuntime(), 'text');
  expect(binding.bindSession(' ')).toBe(false);
  expect(binding.bindSession('s1')).toBe(true);
  // Naming the first session does not count as a change; moving on to a second one raises the
  // revision to 2, which makes the prepare below stale.
  expect(binding.read()?.revision).toBe(1);
  expect(binding.bindSession('s2')).toBe(true);
  expect(binding.read()).toMatchObject({ sessionId: 's2', text: 'text', revision: 2 });
  expect(binding.prepare('other', 1, true).status).toBe('stale');
});

test('closing a run forgets its drafts under every profile', () => {
  const runtime = new DraftRuntime();
  typed(runtime, 'default text');
  runtime.bindRun('run-1', 'work');
  // Binding another profile of the same run leaves this text untouched.
  expect(runtime.bindRun('run-1', 'default').read()?.text).toBe('default text');
  typed(runtime, 'neighbour', 'run-2');
  // Closing takes the run id alone, without a profile; the neighbouring run has to keep its text.
  runtime.closeRun('run-1');
  expect(runtime.bindRun('run-1', 'default').read()?.text).toBe('');
  expect(runtime.bindRun('run-2', 'default').read()?.text).toBe('neighbour');
});
