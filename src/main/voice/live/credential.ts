/*
 * Decides whether a page may open a live call, and finds the key and models for it in its profile.
 * hold() gives a test bound to the data root and window of the moment, which callers repeat after
 * waiting. credential() checks the account and the place, loads the profile's secrets, checks
 * again and only then reads the route. A refusal is a string and a route an object, which is how
 * the two are told apart; the caller sees just undefined.
 */
import type { AppWindow, Caller } from '../../../platform/types.ts';
import { isRecord } from '../../../shared/record.ts';
import type { VoiceAccount } from '../../../shared/voice/live.ts';
import { profileOwnership } from '../../box-manifest/index.ts';
import { currentOrgRuntimeContext } from '../../cloud/index.ts';
import { getSecret, loadCommandSecrets, readConfigDocument } from '../../engine-files/index.ts';
import { appendDesktopLog } from '../../log/index.ts';
import { enginePaths, isValidProfileName, profileExists, profileHome } from '../../profile-paths/index.ts';
import { captureRootLease, getArtifactCapabilities } from '../../roots/index.ts';
import { configuredLiveModel, type KeyRefusal, selectVoiceCredential } from './key-selection.ts';

/** Never leaves the main process. */
export interface LiveRoute {
  key: string;
  liveModel: string;
  delegationModel: string;
}

type Refusal =
  | KeyRefusal
  | 'caller-invalid'
  | 'account-invalid'
  | 'chat-model-missing'
  | 'caller-changed'
  | 'distribution-offline'
  | 'managed-directory'
  | 'profile-mismatch'
  | 'binding-invalid'
  | 'profile-read-failed'
  | 'live-model-invalid';

/** Who may call, and with which key. */
export interface LiveAccess {
  /** A test, to be repeated after every wait: the data root is the same, and the caller still the main window's page. */
  hold(caller: Caller): () => boolean;
  /** Read anew from the profile's files each time. The reason of a refusal goes to the log only. */
  credential(caller: Caller, account: VoiceAccount): Promise<LiveRoute | undefined>;
}

export function createLiveAccess(getWindow: () => AppWindow | undefined, locked: () => boolean): LiveAccess {
  function hold(caller: Caller): () => boolean {
    // The lease is taken now and tested later, so a root that changes in between makes the test
    // fail for good reason even if the window is the same.
    const lease = captureRootLease(locked);
    return () => lease() && !caller.gone && caller.window === getWindow();
  }

  async function findRoute(caller: Caller, account: VoiceAccount): Promise<LiveRoute | Refusal> {
    const current = hold(caller);
    if (!current()) return 'caller-invalid';
    // The account's shape comes first: placeFault() takes `profile` out of it, which would throw
    // on null.
    const fault = accountFault(account) ?? placeFault(account);
    if (fault) return fault;
    try {
      await loadCommandSecrets(account.profile);
      // Loading takes time, in which the page, the root or the profile may have gone, so both
      // tests run again before a key is read.
      return current() ? (placeFault(account) ?? readRoute(account)) : 'caller-changed';
    } catch {
      return 'profile-read-failed'; // the cause may quote a line with a key
    }
  }

  return {
    hold,
    async credential(caller, account) {
      const found = await findRoute(caller, account);
      if (typeof found !== 'string') return found;
      appendDesktopLog('info', ['realtime-voice:unavailable', found]);
      return undefined;
    },
  };
}

/**
 * Takes `unknown` because a declared type proves nothing at run time. An empty provider passes,
 * but a model of blanks only is refused, as is a name of more than 256 characters.
 */
function accountFault(account: unknown): Refusal | undefined {
  const isName = (value: unknown): value is string => typeof value === 'string' && value.length <= 256;
  if (!isRecord(account) || !isName(account.provider)) return 'account-invalid';
  if (account.baseUrl !== undefined && typeof account.baseUrl !== 'string') return 'account-invalid';
  return isName(account.model) && account.model.trim() ? undefined : 'chat-model-missing';
}

function placeFault({ profile }: VoiceAccount): Refusal | undefined {
  if (getArtifactCapabilities().distribution !== 'online') return 'distribution-offline';
  if (process.env.OSTREL_MANAGED_DIR) return 'managed-directory';
  return isValidProfileName(profile) && profileExists(profile) ? undefined : 'profile-mismatch';
}

function readRoute(account: VoiceAccount): LiveRoute | Refusal {
  const { profile } = account;
  currentOrgRuntimeContext(); // throws while it is unsettled whose root this is
  // A throw from here on is caught in findRoute() and becomes 'profile-read-failed'.
  const { models } = profileOwnership(enginePaths.OSTREL_HOME, profileHome(profile));
  if (!Array.isArray(models)) return 'binding-invalid';
  const config = readConfigDocument(profile);
  // Secrets are looked up in this profile only, and the keys of its managed models go along for
  // the selection.
  const sources = { config, lookUp: (name: string) => getSecret(name, profile), managed: models.map(({ key }) => key) };
  const selected = selectVoiceCredential(sources, account);
  if ('refusal' in selected) return selected.refusal;
  const liveModel = configuredLiveModel(config);
  // The chat's own model does the delegated work; the live model comes from the profile's
  // configuration, and without a valid one there is no call.
  return liveModel ? { key: selected.key, liveModel, delegationModel: account.model } : 'live-model-invalid';
}
