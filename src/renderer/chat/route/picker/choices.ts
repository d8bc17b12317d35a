import { managedProviderSlot } from '../../../../shared/models/managed-route.ts';
import { isSameModelAndEndpoint } from '../../../../shared/models/model-route.ts';
import { canonicalProviderBaseUrl } from '../../../../shared/models/providers.ts';
import type { SessionModelOverride } from '../../../../shared/models/session-route.ts';
import { effectiveOverrideBaseUrl } from '../chat-route.ts';
import type { ModelGroup, ModelOption } from '../model-groups.ts';

function samePickerRoute(one: SessionModelOverride, other: SessionModelOverride): boolean {
  // A default names the vendor's address where its saved model names none; for a managed provider none means the relay.
  const endpoint = ({ provider, baseUrl }: SessionModelOverride) =>
    managedProviderSlot(provider)
      ? effectiveOverrideBaseUrl(provider, baseUrl)
      : baseUrl || canonicalProviderBaseUrl(provider) || '';
  return (
    one.apiMode === other.apiMode &&
    isSameModelAndEndpoint({ ...one, baseUrl: endpoint(one) }, { ...other, baseUrl: endpoint(other) })
  );
}

/** The choice that the chat runs on; none when several could be it. */
export function currentOption(options: readonly ModelOption[], route: SessionModelOverride): ModelOption | undefined {
  const matching = options.filter((option) => samePickerRoute(option, route));
  return matching.length === 1 ? matching[0] : undefined;
}

export function searchGroups(groups: readonly ModelGroup[], search: string): ModelGroup[] {
  const query = search.trim().toLowerCase();
  const matches = ({ label, model }: ModelOption) => [label, model].some((text) => text.toLowerCase().includes(query));
  return groups
    .map((group) => ({ ...group, models: group.models.filter(matches) }))
    .filter(({ models }) => models.length > 0);
}

type TypedChoice =
  { kind: 'saved'; option: ModelOption } | { kind: 'ask-account' } | { kind: 'new'; route: SessionModelOverride };

/** What a model's name means when the user types it. Between accounts nothing is guessed: one of them pays. */
export function typedChoice(model: string, options: readonly ModelOption[], route: SessionModelOverride): TypedChoice {
  const matching = options.filter((option) => option.model.toLowerCase() === model.toLowerCase());
  const isAccount = (option: ModelOption) =>
    option.windowAccountLinked || (matching.length > 1 && option.provider.startsWith('custom:'));
  if (matching.some(isAccount)) return { kind: 'ask-account' };
  if (matching[0]) return { kind: 'saved', option: matching[0] };
  const { provider, baseUrl, apiMode } = route;
  return { kind: 'new', route: { provider, model, baseUrl, ...(apiMode !== undefined && { apiMode }) } };
}
