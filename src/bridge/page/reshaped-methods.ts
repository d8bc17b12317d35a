import type { Page } from '../../platform/page/types.ts';
import type { Reshaped, ValuesOf } from '../api.ts';
import type { RequestChannel } from '../channels/index.ts';

type Values = unknown[];
type Ask = <Channel extends RequestChannel>(channel: Channel, ...values: ValuesOf<Channel>) => ReturnType<Page['call']>;

/** Handlers that tell an absent argument from one that was given: so many always go out, and none absent at the end. */
const FEWEST_VALUES: { readonly [Channel in RequestChannel]?: number } = {
  'verify-install': 0,
  'set-model-config': 5,
  'list-cached-sessions': 3,
  'search-sessions': 3,
  'sync-session-cache': 1,
  'delete-session': 2,
  'delete-sessions': 2,
  'list-models': 0,
  'add-model': 6,
  'remove-model': 1,
  'update-model': 3,
};

/** What a channel's handler gets of the values that the page gave. */
export function valuesFor(channel: RequestChannel, values: Values): Values {
  const fewest = FEWEST_VALUES[channel];
  if (fewest === undefined) return values;
  const length = Math.max(fewest, values.findLastIndex((value) => value !== undefined) + 1);
  return Array.from({ length }, (_, index) => values[index]);
}

export function reshapedMethods(page: Page): Reshaped {
  const ask: Ask = page.call;
  return {
    setModelConfig: (provider, model, baseUrl, profile, apiMode, onlyIfUnconfigured, ...more) => {
      const values = [provider, model, baseUrl, profile, apiMode, onlyIfUnconfigured === true || undefined, ...more];
      return page.call('set-model-config', ...valuesFor('set-model-config', values));
    },
    getReasoningOverride: (model, profile) => ask('get-reasoning-override', { model, profile }),
    exportSession: (sessionId, outputDir, format, profile) =>
      ask('export-session', { sessionId, outputDir, format, profile }),
    abortChat: (runId) => ask('abort-chat', runId),
    stopChatForTabClose: (runId, turnId) => ask('abort-chat', runId, turnId),
    redirectChat: (runId, text) => ask('redirect-chat', { runId, text }),
    respondClarify: (requestId, answer) => ask('clarify-respond', { requestId, answer }),
    inspectAttachmentFile: async (file) => {
      const path = await page.pathOf(file);
      return path === '' ? null : { path, kind: await ask('inspect-attachment-path', path) };
    },
    watchDirectory: (path, expanded = [], ...more) => ask('watch-directory', path, expanded, ...more),
  };
}
