/*
 * Checks the shared catalogue request together with the hook that triggers it. The stub leaves
 * every request open, so the test decides when each is answered.
 */
import { renderHook } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { onWindowEvent, raise } from '../window-events.ts';
import { refreshScopedModelCatalog } from './catalog-refresh.ts';
import { useModelCatalogRefresh } from './use-model-catalog-refresh.ts';

test('triggers share a request, and the answer for an earlier login reaches only who asked for it', async () => {
  // Holds the resolvers in the order of the requests; its length is the number of requests made.
  const answers: ((answer: { status: string }) => void)[] = [];
  vi.stubGlobal('ostrelAPI', {
    refreshModelCatalog: () => new Promise((resolve) => answers.push(resolve)),
    onConnectionConfigChanged: () => () => {},
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const told: unknown[] = [];
  onTestFinished(onWindowEvent('model-catalog-refresh-result', ({ detail }) => told.push(detail.status)));

  const { unmount } = renderHook(() => useModelCatalogRefresh('work'));
  window.dispatchEvent(new Event('focus'));
  const earlier = refreshScopedModelCatalog('work');
  raise('auth:changed');
  const later = refreshScopedModelCatalog('work');
  // The focus and the first call share one request. The change of login cuts that off, so the
  // second call belongs to a new one.
  expect(answers).toHaveLength(2);

  answers[0]?.({ status: 'cached' });
  answers[1]?.({ status: 'fresh' });
  expect(await Promise.all([earlier, later])).toMatchObject([{ status: 'cached' }, { status: 'fresh' }]);
  expect(told).toEqual(['fresh']);

  // Both requests are settled by now, so a listener left behind would start a third instead of
  // sharing one.
  unmount();
  window.dispatchEvent(new Event('focus'));
  expect(answers).toHaveLength(2);
});
