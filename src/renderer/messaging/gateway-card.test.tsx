/*
 * Checks when `GatewayCard` asks before it acts, and how long it shows a failed start. The bridge
 * is replaced by `stubApi`, whose `asked` mock records the requests by method name. The props are
 * changed with `rerender`, as a parent would do after a refresh.
 */
import { render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { stubApi } from '../api.fixture.ts';
import { setLocale } from '../i18n/index.ts';
import { GatewayCard } from './gateway-card.tsx';

test.each([
  ['Restart', 'restartGateway'],
  ['Stop', 'stopGateway'],
  ['Generate key', 'generateApiServerKey'],
])('"%s" asks before it ends an answer over SSH', async (name, request) => {
  await setLocale('en');
  let isAtWork = true;
  // `isChatAtWork` reads the variable at each call, so the test can change the answer between two
  // presses.
  const { asked } = stubApi({ isChatAtWork: () => isAtWork, [request]: () => true });
  const card = (isLocal: boolean) => (
    <GatewayCard profile="default" running hasKey isLocal={isLocal} reload={async () => {}} />
  );
  const page = render(card(false));
  const press = async (label: string) => userEvent.click(await screen.findByRole('button', { name: label }));
  const requests = () => asked.mock.calls.filter(([method]) => method === request).length;

  await press(name);
  await press('Cancel');
  // The question has to be gone before the next press; cancelling it must have sent nothing.
  await expect.poll(() => screen.queryByRole('alertdialog')).toBeNull();
  expect(requests()).toBe(0);
  // With no chat at work the request goes out without a question.
  isAtWork = false;
  await press(name);
  await expect.poll(requests).toBe(1);
  // A chat is at work again, but a local gateway isn't asked about: the count goes from 1 to 2
  // with no dialog answered.
  isAtWork = true;
  page.rerender(card(true)); // there each chat has a server of its own
  await press(name);
  await expect.poll(requests).toBe(2);
});

test('a start’s failure is told until the gateway runs, as when it has come back by itself', async () => {
  await setLocale('en');
  stubApi({ startGateway: () => ({ success: false, running: false, code: 'port-owner-mismatch' }) });
  const card = (running: boolean) => (
    <GatewayCard profile="default" running={running} isLocal reload={async () => {}} />
  );
  const page = render(card(false));
  await userEvent.click(await screen.findByRole('button', { name: 'Start' }));
  await screen.findByText(/Another program uses its port/);
  // Only `running` changes here; no button is pressed to clear the message.
  page.rerender(card(true));
  expect(screen.queryByText(/Another program uses its port/)).toBeNull();
});
