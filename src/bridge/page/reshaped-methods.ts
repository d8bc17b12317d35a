import type { Page } from '../../platform/page/types.ts';

type Values = unknown[];

/** `values` without the absent ones at its end: handlers tell an absent argument from one that was given. */
function given(values: Values, atLeast: number): Values {
  let length = values.length;
  while (length > atLeast && values[length - 1] === undefined) length--;
  return values.slice(0, length);
}

/** The methods that don't pass their arguments on as they came. */
export function reshapedMethods(page: Page) {
  const call = page.call;
  return {
    verifyInstall: (force?: unknown) => call('verify-install', ...given([force], 0)),
    setModelConfig: (...values: Values) => {
      const [provider, model, baseUrl, profile, apiMode, onlyIfUnconfigured] = values;
      const common = [provider, model, baseUrl, profile, apiMode];
      return call('set-model-config', ...common, ...(onlyIfUnconfigured === true ? [true] : []));
    },
    getReasoningOverride: (model: unknown, profile: unknown) => call('get-reasoning-override', { model, profile }),
    exportSession: (sessionId: unknown, outputDir: unknown, format?: unknown, profile?: unknown) =>
      call('export-session', { sessionId, outputDir, format, profile }),
    abortChat: (runId: unknown) => call('abort-chat', runId),
    stopChatForTabClose: (runId: unknown, turnId: unknown) => call('abort-chat', runId, turnId),
    redirectChat: (runId: unknown, text: unknown) => call('redirect-chat', { runId, text }),
    respondClarify: (requestId: unknown, answer: unknown) => call('clarify-respond', { requestId, answer }),
    inspectAttachmentFile: async (file: File) => {
      const path = await page.pathOf(file);
      return path === '' ? null : { path, kind: await call('inspect-attachment-path', path) };
    },
    listCachedSessions: (limit: unknown, offset: unknown, profile: unknown, scope: unknown) =>
      call('list-cached-sessions', ...given([limit, offset, profile, scope], 3)),
    searchSessions: (query: unknown, limit: unknown, profile: unknown, scope: unknown) =>
      call('search-sessions', ...given([query, limit, profile, scope], 3)),
    syncSessionCache: (profile: unknown, scope: unknown, limit: unknown) =>
      call('sync-session-cache', ...given([profile, scope, limit], 1)),
    deleteSession: (sessionId: unknown, profile: unknown, token: unknown) =>
      call('delete-session', ...given([sessionId, profile, token], 2)),
    deleteSessions: (sessionIds: unknown, profile: unknown, token: unknown) =>
      call('delete-sessions', ...given([sessionIds, profile, token], 2)),
    listModels: (profile: unknown) => call('list-models', ...given([profile], 0)),
    addModel: (...values: Values) => {
      const [name, provider, model, baseUrl, contextLength, apiMode, profile, vision] = values;
      return call('add-model', ...given([name, provider, model, baseUrl, contextLength, apiMode, profile, vision], 6));
    },
    removeModel: (id: unknown, profile: unknown) => call('remove-model', ...given([id, profile], 1)),
    updateModel: (id: unknown, fields: unknown, contextLength: unknown, profile: unknown) =>
      call('update-model', ...given([id, fields, contextLength, profile], 3)),
    watchDirectory: (path: unknown, expanded: unknown = []) => call('watch-directory', path, expanded),
  };
}
