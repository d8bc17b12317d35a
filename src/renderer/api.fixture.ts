import { vi } from 'vitest';
import type { OstrelApi } from '../bridge/index.ts';

type Answers = { [Name in keyof OstrelApi]?: unknown };

/**
 * Stands in for the main process, where no message or draft was left. Each other request that `answers` doesn't name is
 * answered with nothing; `tell` sends the page an event by the name of its subscription.
 */
export function stubApi(answers: Answers = {}) {
  const heard = new Map<string, Set<(...payload: unknown[]) => void>>();
  const asked = vi.fn<(name: string, args: unknown[]) => void>();
  const api = new Proxy({ takeOverMessages: () => [], keptDrafts: () => [], ...answers } as Record<string, unknown>, {
    get(known, name) {
      if (typeof name !== 'string') return undefined;
      if (/^on[A-Z]/.test(name)) {
        return (listener: () => void) => {
          const listeners = heard.get(name) ?? new Set();
          heard.set(name, listeners.add(listener));
          return () => listeners.delete(listener);
        };
      }
      const answer = known[name];
      if (answer !== undefined && typeof answer !== 'function') return answer;
      return async (...args: unknown[]) => {
        asked(name, args);
        return answer?.(...args);
      };
    },
  }) as unknown as OstrelApi;
  vi.stubGlobal('ostrelAPI', api);
  return {
    api,
    asked,
    tell(subscription: keyof OstrelApi, ...payload: unknown[]) {
      for (const listener of heard.get(subscription) ?? []) listener(...payload);
    },
  };
}
