import { setTimeout as sleep } from 'node:timers/promises';
import type { LoginEnding } from '../../../shared/account.ts';
import type { TokenReplacement } from '../../../shared/models/token-replacement.ts';
import type { OrgApiResult } from '../../../shared/organizations/records.ts';
import { installId, isRootLockedFast, loadSession, refreshLoginPolicy } from '../../accounts/index.ts';
import { ensureManagedModel } from '../../model-library/index.ts';
import { captureRootLease } from '../../roots/index.ts';
import { refreshLocalModelCatalog } from '../catalog/refresh.ts';
import { chooseFirstModel } from '../default-model/first.ts';
import { rawRelayEnv } from '../endpoints.ts';
import { setManagedLoginRequired } from '../login-required.ts';
import { currentOrgRuntimeContext } from '../org-policy.ts';
import { forgetRelayToken, getRelayToken, refreshRelayFlag, relayFlagIsOff, setRelayToken } from '../relay.ts';
import { isOrgToken } from '../relay-token.ts';
import { deleteSavedRelayToken, loadRelayToken, saveRelayToken } from '../relay-token-file.ts';
import { managedRelayEnv } from '../route-decision.ts';
import { type ManagedRouteOverride, managedRouteProof } from '../route-proof.ts';
import { bindAndFetchToken, fetchToken, fetchWithRetries } from './fetch-token.ts';
import { provisionForOrg } from './org-token.ts';
import { alignRoute } from './route.ts';

interface ProvisionOutcome {
  /** The signed-in account's token is what new engine processes get. */
  ok: boolean;
  /** Nobody could say whether there is a token: those that engines have may be good. */
  isSilent?: boolean;
  /** The profile's route was rewritten: processes that run still have the old one. */
  routeMoved?: boolean;
  /** How it went in an organisation's root. */
  org?: OrgApiResult;
}

let provisionQueueTail: Promise<unknown> = Promise.resolve();

/** No pass begins before `step` has ended, whichever way. */
export function holdProvisioningUntil(step: Promise<unknown>): void {
  provisionQueueTail = Promise.allSettled([provisionQueueTail, step]);
}

/** "silent": nobody could say whether there is a token, and one that is held may be good. */
type Answer = 'issued' | 'refused' | 'denied' | 'silent';

/** The token of a login that the service has ended. The login itself stays until no chat is at work. */
let refusedSession: string | undefined;

let loginRefused: ((why: LoginEnding) => void) | undefined;

/** Hears when the service has ended the login in answer to a pass, and forgets it. There is one listener, the application. */
export function onLoginRefused(listener: (why: LoginEnding) => void): void {
  loginRefused = listener;
}

/** How long an engine that could start with a cached token waits for the service's word. */
const PATIENCE_WITH_TOKEN_MS = 2000;
/** Who has none waits longer, as for an account that the service is still setting up. The pass itself goes on. */
const PATIENCE_MS = 30_000;

/** Resolves when the service has failed a pass that has put a cached token in place, or keeps it waiting. */
let leaningOnCache = Promise.withResolvers<ProvisionOutcome>();

/** A pass for an engine that is about to start. With a cached token it doesn't sit out a silent service. */
export function provisionForStart(profile: string, sessionRoute?: ManagedRouteOverride): Promise<ProvisionOutcome> {
  const tooLong = sleep(PATIENCE_MS, { ok: false }, { ref: false });
  return Promise.race([provisionOnStartup(profile, sessionRoute), leaningOnCache.promise, tooLong]);
}

/** Gets the relay's token for a profile, or for one chat's own route. Passes never overlap. */
export function provisionOnStartup(profile: string, sessionRoute?: ManagedRouteOverride): Promise<ProvisionOutcome> {
  const isSameRoot = captureRootLease(isRootLockedFast);
  const pass = provisionQueueTail.then(() => provisionOnce(profile, isSameRoot, sessionRoute));
  provisionQueueTail = pass.catch(() => undefined); // its caller hears of it
  return pass;
}

/** For a token that the relay refused. Of several chats that tell of the same one, the first asks for all. */
export function replaceRelayToken(profile: string): Promise<TokenReplacement> {
  const refused = getRelayToken();
  const isSameRoot = captureRootLease(isRootLockedFast);
  const pass = provisionQueueTail.then(() => replaceOnce(profile, refused, isSameRoot));
  provisionQueueTail = pass.catch(() => undefined); // its caller hears of it
  return pass;
}

async function replaceOnce(
  profile: string,
  refused: string | null,
  isSameRoot: () => boolean,
): Promise<TokenReplacement> {
  const endpoints = isSameRoot() && rawRelayEnv();
  if (!endpoints) return 'silent';
  if (getRelayToken() !== null && getRelayToken() !== refused) return 'replaced';
  deleteSavedRelayToken(); // it would count as good enough while the service is silent
  const context = currentOrgRuntimeContext();
  const answer = context
    ? answerIn(await obtainOrgToken(context.orgId, profile, isSameRoot))
    : await obtainToken(profile, endpoints.identityUrl, isSameRoot);
  return answer === 'issued' ? (getRelayToken() === refused ? 'refused' : 'replaced') : answer;
}

function answerIn(org: Awaited<ReturnType<typeof provisionForOrg>>): Answer {
  if (org.ok) return 'issued';
  if (!org.isRefused) return 'silent';
  return org.error === 'login-required' ? 'refused' : 'denied';
}

async function provisionOnce(
  profile: string,
  isSameRoot: () => boolean,
  sessionRoute?: ManagedRouteOverride,
): Promise<ProvisionOutcome> {
  const endpoints = isSameRoot() && rawRelayEnv();
  if (!endpoints) return { ok: false };
  // A person's token has no place in an organisation's root.
  const context = currentOrgRuntimeContext();
  if (context) {
    // Another token would end every chat that works on this one, and the relay judges each call anew anyway.
    if (isOrgToken(getRelayToken())) return { ok: true };
    const org = await obtainOrgToken(context.orgId, profile, isSameRoot);
    return { ok: org.ok, org, isSilent: answerIn(org) === 'silent' };
  }
  await Promise.all([refreshRelayFlag(endpoints.identityUrl), profile === 'default' && chooseFirstModel()]);
  if (!isSameRoot()) return { ok: false };

  ensureManagedModel(endpoints.newApiBaseUrl);
  const routeMoved = !sessionRoute && alignRoute(profile);
  if (relayFlagIsOff()) forgetRelayToken();
  else void Promise.allSettled([refreshLocalModelCatalog(profile), refreshLoginPolicy(endpoints.identityUrl)]);
  const usesRelay =
    managedRelayEnv(profile, sessionRoute) !== null &&
    (!sessionRoute || managedRouteProof(profile, sessionRoute, endpoints.newApiBaseUrl) !== null);
  if (!usesRelay) return { routeMoved, ok: false };
  const answer = await obtainToken(profile, endpoints.identityUrl, isSameRoot);
  const ok = answer !== 'refused' && getRelayToken() !== null;
  return { routeMoved, ok, isSilent: answer === 'silent' && !ok };
}

async function obtainOrgToken(...[orgId, profile, isSameRoot]: Parameters<typeof provisionForOrg>) {
  const session = loadSession();
  if (session && session === refusedSession) return { ok: false, error: 'login-required', isRefused: true } as const;
  const org = await provisionForOrg(orgId, profile, isSameRoot);
  const isEnded = !org.ok && org.isRefused && org.error === 'login-required';
  if (isEnded && session && session === loadSession()) endLogin(session, 'login-expired');
  return org;
}

async function obtainToken(profile: string, identityUrl: string, isSameRoot: () => boolean): Promise<Answer> {
  const key = { installId: installId(profile), identityUrl };
  const session = loadSession();
  if (!session || session === refusedSession || !key.installId) return requireLogin();
  setManagedLoginRequired(false);
  const isCurrent = () => isSameRoot() && loadSession() === session;

  const cached = loadRelayToken(key);
  if (cached) setRelayToken(cached);

  const ask = async () => {
    const answer = (cached ? fetchToken : bindAndFetchToken)(key, session, profile);
    const patience = sleep(PATIENCE_WITH_TOKEN_MS, null, { ref: false });
    if (cached && (await Promise.race([answer, patience])) === null) {
      leaningOnCache.resolve({ ok: true });
      leaningOnCache = Promise.withResolvers();
    }
    return answer;
  };
  const answer = await fetchWithRetries(ask, { hasToken: !!cached, isCurrent });
  if (!isCurrent() || answer === null || answer === 'handle-not-ready' || answer === 'unbound') return 'silent';
  const isEnded = answer === 'login-required';
  if (isEnded || !answer.attributed) {
    if (!isEnded && cached) return 'silent'; // one that works is kept, and if it doesn't, the relay says so
    return endLogin(session, isEnded ? 'login-expired' : 'login-not-attributed');
  }
  setRelayToken(answer.token);
  saveRelayToken(key, answer.token);
  return 'issued';
}

function endLogin(session: string, why: LoginEnding): Answer {
  refusedSession = session;
  requireLogin();
  loginRefused?.(why);
  return 'refused';
}

function requireLogin(): Answer {
  forgetRelayToken();
  setManagedLoginRequired(true);
  deleteSavedRelayToken();
  return 'refused';
}
