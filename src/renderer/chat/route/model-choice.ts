import { flushSync } from 'react-dom';
import type { ModelRuntimeTransactionOutcome } from '../../../shared/models/model-change.ts';
import type { SessionModelOverride } from '../../../shared/models/session-route.ts';
import { t as translate } from '../../i18n/index.ts';
import { goToProviders, modelSwitchFailureText, tellOfDefault } from '../../providers/index.ts';
import { dismissToast, toast } from '../../ui/index.ts';
import { sessionModelOverrideForSelection, shortModelName } from './chat-route.ts';
import type { SwitchBarrier } from './switch-barrier.ts';

/** The chat as it is now. */
export interface ChoosingChat {
  profile: string;
  barrier: SwitchBarrier;
  isClosing(): boolean;
  route: SessionModelOverride;
  /** It has begun on the profile's default, and has no route of its own. */
  followsDefault: boolean;
  /** Its server may get no key but its own. */
  keyless: boolean;
  choose(override: SessionModelOverride | null): void;
  setProfileDefault(route: SessionModelOverride): Promise<ModelRuntimeTransactionOutcome>;
}

const FAILURE = 'model-runtime-not-converged';
const t = (key: string, values?: Record<string, string>) => translate(key, undefined, values);

/** What the user does with the picker. */
export function createModelChoice(chat: () => ChoosingChat) {
  /** For this chat alone. True once the route is in effect. */
  async function handleSelectModel(route: SessionModelOverride): Promise<boolean> {
    const { profile, barrier, isClosing, choose } = chat();
    if (isClosing()) return false;
    return barrier.hold(async () => {
      const { provider, model, baseUrl, apiMode } = route;
      try {
        const override = sessionModelOverrideForSelection(route);
        if (baseUrl) await window.ostrelAPI.prepareModelContextWindow(provider, model, baseUrl, profile, apiMode);
        // Drawn at once: a message that waits at the barrier must find the transport on the new route.
        if (!isClosing()) flushSync(() => choose(override));
        dismissToast(FAILURE);
        return true;
      } catch (error) {
        console.warn('[model-switch] the choice failed', error);
        toast(modelSwitchFailureText(undefined, t), { id: FAILURE, tone: 'bad' });
        return false;
      }
    });
  }

  /** For the profile's new chats. This one keeps the model that it has begun with. */
  async function handleSetProfileDefault(route: SessionModelOverride): Promise<void> {
    const { profile, followsDefault, route: own, choose, setProfileDefault } = chat();
    if (followsDefault && own.model) choose(sessionModelOverrideForSelection(own));

    await tellOfDefault({ profile, model: shortModelName(route.model), isAnnounced: true }, setProfileDefault(route));
  }

  /** The engine doesn't know the chat's provider: the same model at the same address, as a custom one. */
  async function switchActiveModelToCustom(rejectedProvider: string): Promise<boolean> {
    const { route, keyless } = chat();
    if (keyless) return false; // As a custom one it would get the general keys.
    const { provider, model, baseUrl, apiMode } = route;
    const isRejected = provider.trim().toLowerCase() === rejectedProvider.trim().toLowerCase();
    if (!isRejected || !model.trim() || !baseUrl.trim()) return false;
    return handleSelectModel({ provider: 'custom', model: model.trim(), baseUrl: baseUrl.trim(), apiMode });
  }

  const goToKey = () => goToProviders({ at: 'key', route: chat().route });

  return { handleSelectModel, handleSetProfileDefault, switchActiveModelToCustom, goToKey };
}
