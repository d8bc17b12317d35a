import { isSameEndpoint } from '../../../shared/models/model-route.ts';
import type { ContextAccountOffer } from '../../../shared/models/saved-model.ts';
import type { SessionModelOverride } from '../../../shared/models/session-route.ts';
import type { ModelGroup } from './model-groups.ts';

const DEFAULT_CONTEXT_WINDOW = 131_072;

/** The first row that matches holds. */
const CONTEXT_WINDOWS: readonly [name: RegExp, tokens: number][] = [
  [/gemini|gpt-4\.1|deepseek-v4/i, 1_000_000],
  [/gpt-5/i, 400_000],
  [/grok|kimi|qwen3/i, 256_000],
  [/claude|minimax|glm-(?:4\.[6-9]|5)/i, 200_000],
  [/gpt-4o/i, 128_000],
];

/** A guess, for when neither the engine nor the provider has said. */
export function contextWindowForModel(model = ''): number {
  return CONTEXT_WINDOWS.find(([name]) => name.test(model))?.[1] ?? DEFAULT_CONTEXT_WINDOW;
}

type AccountHint = 'select' | 'link' | 'unavailable';

/** What helps when the window that the user set can't apply, because several accounts share the route's endpoint. */
export function accountHintOf(
  offer: ContextAccountOffer,
  route: SessionModelOverride,
  groups: readonly ModelGroup[],
): AccountHint {
  const isRoute = ({ model, baseUrl, apiMode }: SessionModelOverride) =>
    model === route.model && isSameEndpoint(baseUrl, route.baseUrl) && (!route.apiMode || apiMode === route.apiMode);
  const inMenu = groups.some(
    ({ provider, models }) => offer.menuProviders.includes(provider) && models.filter(isRoute).length === 1,
  );
  if (inMenu) return 'select';
  return offer.choices.length > 0 ? 'link' : 'unavailable';
}
