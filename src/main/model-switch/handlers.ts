import type { engineFilesChannels } from '../../bridge/channels/engine-files.ts';
import type { modelsChannels } from '../../bridge/channels/models.ts';
import type { Handlers, SendEvent, Served } from '../../bridge/index.ts';
import type { BoxStatus } from '../../shared/boxes/status.ts';
import type { CheckedRoute } from '../../shared/models/model-route.ts';
import type { SavedModel } from '../../shared/models/saved-model.ts';
import { loadSession, rootUnavailable } from '../accounts/index.ts';
import { managedProviderKeys } from '../box-manifest/index.ts';
import { managedRelayEnv, setManagedLoginRequired } from '../cloud/index.ts';
import type { Dashboards } from '../dashboard/index.ts';
import {
  getAuxiliaryConfig,
  getModelConfig,
  getsOwnKeyOnly,
  isPlainHttpUrl,
  isPlatformEnvKey,
  listProfileNames,
  resetAuxiliaryToAuto,
  setAuxiliaryTask,
  setEnvValue,
} from '../engine-files/index.ts';
import { type EngineRenewal, renewGatewayWhenIdle, whenGatewayRenewed } from '../engine-renewal/index.ts';
import { isProfileRuntimeTransitioning, whenProfileRuntimeSettled } from '../engine-state/index.ts';
import { addModel, bindStranger } from '../model-library/index.ts';
import { resolveRequestedModelApiMode } from '../models/index.ts';
import { assertProfileExists, profileOrActive as named } from '../profile-paths/index.ts';
import { captureRootLease } from '../roots/index.ts';
import { refusedChange } from '../shared-files/index.ts';
import { changeApiServerKey, followDeepSeekKey, generateApiServerKey, isCredential } from './credentials.ts';
import { takeFirstBoxModel } from './first-box-model.ts';
import { mayBeFirstDefault } from './first-default.ts';
import { createLocalSwitch } from './local-switch.ts';
import { findServerKey, savePersonalProvider } from './own-servers.ts';

type Channels = typeof modelsChannels & typeof engineFilesChannels;

export interface ModelSwitchDeps {
  dashboards: Dashboards;
  renewal: EngineRenewal;
  send: SendEvent;
}

/** A write makes its file, and would make the folder of a deleted profile with it. */
function existing(profile?: string): string {
  assertProfileExists(named(profile));
  return named(profile);
}

/** The user has chosen another default while this one still waited, or was being proved. */
const GIVEN_WAY = {
  ok: false,
  code: 'given-way',
  stage: 'preflight',
  runtimeState: 'unchanged',
  recovery: 'none',
  configState: 'old',
  timings: {},
} as const;

/** Answers the page's channels for everything that a running engine has to follow: default model, keys, side tasks. */
export function createModelSwitch({ dashboards, renewal, send }: ModelSwitchDeps) {
  const { setLocalModelConfigDetailed } = createLocalSwitch(dashboards, renewal);

  /** What each profile was last asked to change its default to. */
  const chosen = new Map<string, CheckedRoute>();

  async function setDefault(route: CheckedRoute, profile: string, onlyIfUnconfigured = false, isWanted = () => true) {
    const sameRoot = captureRootLease(rootUnavailable);
    if (!onlyIfUnconfigured) chosen.set(profile, route);
    // Its engine may just be renewed, as after a key that was saved during an answer.
    while (isProfileRuntimeTransitioning(profile)) await whenProfileRuntimeSettled(profile);
    // A gateway that doesn't know of the server yet would send it a general key with the next message.
    if (getsOwnKeyOnly(route, profile)) await whenGatewayRenewed(profile);
    if (!sameRoot()) throw new Error('root-locked');
    assertProfileExists(profile); // the wait may have been long
    const hasGivenWay = () => !onlyIfUnconfigured && chosen.get(profile) !== route;
    if (hasGivenWay()) return { ...GIVEN_WAY, authoritativeConfig: getModelConfig(profile) };
    const asked = { ...route, apiMode: resolveRequestedModelApiMode('local', route, profile) };
    const mayWrite = () => sameRoot() && mayBeFirstDefault(route, profile) && isWanted();
    const outcome = await setLocalModelConfigDetailed(asked, profile, onlyIfUnconfigured ? mayWrite : undefined);
    if (outcome.ok && sameRoot()) {
      send('chat-readiness-invalidated');
      send(
        'model-library-changed',
        onlyIfUnconfigured ? { initialDefaultProfile: profile } : { defaultProfile: profile },
      );
    }
    return !outcome.ok && hasGivenWay() ? { ...outcome, code: GIVEN_WAY.code } : outcome;
  }

  async function setEnv(key: string, value: string, profile: string): Promise<boolean> {
    if (key === 'API_SERVER_KEY') return thenTell(changeApiServerKey(() => setEnvValue(key, value, profile)));
    setEnvValue(key, value, profile);
    if (!isCredential(key)) {
      if (isPlatformEnvKey(key)) void renewGatewayWhenIdle(profile); // which reads it at its start
      return true;
    }
    if (key === 'DEEPSEEK_API_KEY') {
      followDeepSeekKey(value.trim() !== '', profile);
      send('model-library-changed', { defaultProfile: profile }); // an open chat still has the other address
      const relayActive = managedRelayEnv(profile) !== null;
      setManagedLoginRequired(relayActive && !loadSession());
      // First, or the gateway would come back with the placeholder.
      if (relayActive) await renewal.provisionAfterChange(profile);
    }
    return renew(profile);
  }

  /** Without a running gateway, nothing else tells the chats that the key isn't missing any more. */
  const thenTell = <Result>(change: Promise<Result>) => change.finally(() => send('chat-readiness-invalidated'));

  async function renew(profile: string): Promise<boolean> {
    const result = await renewal.renewProfileWhenIdle(profile);
    send('chat-readiness-invalidated');
    return result !== 'failed';
  }

  /** Engines at work learn of its provider later; until then they serve no chat that needs it. */
  async function addStrangersModel(
    { name, model, baseUrl }: Pick<SavedModel, 'name' | 'model' | 'baseUrl'>,
    profile: string,
  ): Promise<SavedModel> {
    if (!isPlainHttpUrl(baseUrl)) throw refusedChange('bindingIncomplete');
    const sameRoot = captureRootLease(rootUnavailable);
    const profiles = await listProfileNames();
    const { provider, changed } = bindStranger({ model, baseUrl }, profiles, profiles.flatMap(managedProviderKeys));
    const renewed = await Promise.all(changed.map(renew));
    if (!renewed.every(Boolean)) throw refusedChange('engineNotReady');
    if (!sameRoot()) throw new Error('root-locked');
    const row = addModel({ name, provider, model, baseUrl, keyless: true }, profile);
    send('model-library-changed');
    return row;
  }

  async function changeSideTasks(profile: string, write: () => void): Promise<boolean> {
    write();
    void renewGatewayWhenIdle(profile);
    return true;
  }

  /** With an engine behind an address these still mean the files of this machine. */
  const ofThisMachine: Handlers<Channels> = {
    'set-env': (key, value, profile) => setEnv(key, value, existing(profile)),
    'find-server-key': async (server, profile) => findServerKey(server, named(profile), await listProfileNames()),
    'get-auxiliary-config': (profile) => getAuxiliaryConfig(named(profile)),
    'set-auxiliary-task': (task, route, profile) =>
      changeSideTasks(existing(profile), () => setAuxiliaryTask(task, route, named(profile))),
    'reset-auxiliary-config': (profile) =>
      changeSideTasks(existing(profile), () => resetAuxiliaryToAuto(named(profile))),
  };

  const handlers: Served<Channels> = {
    local: {
      ...ofThisMachine,
      'set-model-config-detailed': (provider, model, baseUrl, profile, apiMode) =>
        setDefault({ provider, model, baseUrl, apiMode }, named(profile)),
      async 'set-model-config'(provider, model, baseUrl, profile, apiMode, onlyIfUnconfigured) {
        const route = { provider, model, baseUrl, apiMode };
        if (onlyIfUnconfigured && !mayBeFirstDefault(route, named(profile))) return false;
        return (await setDefault(route, named(profile), onlyIfUnconfigured)).ok;
      },
      async 'bind-personal-provider'(input, profile) {
        const own = existing(profile);
        const { provider, changed } = savePersonalProvider(input, own, await listProfileNames());
        const renewed = await Promise.all(changed.map(renew));
        if (renewed[changed.indexOf(own)] === false) throw refusedChange('engineNotReady');
        return provider;
      },
      'add-registry-model': (model, profile) => addStrangersModel(model, existing(profile)),
      'replace-relay-token': (profile) => renewal.replaceRefusedToken(existing(profile)),
    },
    http: ofThisMachine,
    ssh: { 'get-auxiliary-config': () => [], 'set-auxiliary-task': () => false, 'reset-auxiliary-config': () => false },
    everywhere: {
      'bind-personal-provider': () => null,
      'add-registry-model': () => null,
      'generate-api-server-key': (profile) => thenTell(generateApiServerKey(existing(profile))),
      'is-engine-renewal-waiting': (profile) => renewal.isWaiting(named(profile)),
    },
  };
  return {
    handlers,
    takeFirstBoxModel: (status: () => BoxStatus) =>
      takeFirstBoxModel(status, (route, profile, isWanted) => setDefault(route, profile, true, isWanted)),
  };
}
