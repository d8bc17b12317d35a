import { useI18n } from '../../i18n/index.ts';
import { type ChatModel, ModelPicker, ThinkingControls, useFastMode } from '../route/index.ts';
import type { ChatUsage } from '../transport/index.ts';
import type { ChatConnection } from './connection.ts';

/** What the composer shows of a chat's model: the picker, effort and fast mode, and the figures for the gauge. */
export function useModelControls(
  model: ChatModel,
  usage: ChatUsage | null,
  { profile, active }: { profile: string; active: boolean },
  { mode, preference }: ChatConnection,
) {
  const { t } = useI18n();
  // Only its dashboard can give an engine behind an address another default.
  const keepsDefault = mode === 'remote' && preference !== 'dashboard';
  const fast = useFastMode(profile, active);
  return {
    setFastMode: fast.set,
    contextUsage: contextUsageOf(usage, model.context),
    modelPicker: (
      <ModelPicker
        active={active}
        switching={model.switching}
        route={model.route}
        displayModel={model.displayName}
        modelGroups={model.modelGroups}
        listed={model.listed}
        catalogStatus={model.catalogStatus}
        profileDefault={model.profileDefault}
        onOpen={() => {
          void model.refreshCatalog();
          void model.readDefault();
        }}
        onSelectModel={model.handleSelectModel}
        onSetProfileDefault={keepsDefault ? undefined : model.handleSetProfileDefault}
        noDefaultReason={keepsDefault ? t('remote.defaultNeedsDashboard') : undefined}
      />
    ),
    // An engine behind an address never reads what they set: this computer's settings.
    thinkingControls: mode !== 'remote' && (
      <ThinkingControls
        profile={profile}
        model={model.route.model}
        active={active}
        fastMode={fast.fastMode}
        onFastMode={fast.set}
      />
    ),
  };
}

/** The engine's own figure for the window comes first. */
function contextUsageOf(usage: ChatUsage | null, { window, accountHint }: ChatModel['context']) {
  if (!usage?.contextTokens) return accountHint && { accountHint };
  const { contextTokens: used, contextWindowTokens, contextWindowFallback, cacheReadTokens, cacheWriteTokens } = usage;
  return {
    used,
    window: contextWindowTokens ?? window,
    contextWindowFallback,
    accountHint,
    cacheReadTokens,
    cacheWriteTokens,
  };
}
