/*
 * Moves the application to the data root of an organisation or back to the account's own, or
 * answers why it can't. A request passes a gate held in the shared rootTransition, then the checks
 * for obstacles, form, standing and ticket; after that the target folder is looked up and handed
 * to the root switch. A wait may undo what was true before it, so the lease on the root and the
 * obstacles are asked again afterwards. Refusals come back as replies with an error code, while an
 * error thrown by a called function passes through.
 */
import type { OrgSwitchReply, OrgSwitchRequest } from '../../shared/organizations/records.ts';
import { isRecord } from '../../shared/record.ts';
import {
  accountTransitionBlocked,
  authBusy,
  captureOrgSwitchControlCompletion,
  isRootLocked,
  rootTransition,
  rootUnavailable,
} from '../accounts/index.ts';
import { isBackendUpdateInFlight, isRemoteMode } from '../engine-state/index.ts';
import { createSwitchDeps, type RootExit, switchToAccountRoot, switchToOrgRoot } from '../root-switch/index.ts';
import { accountRootFor, captureRootLease, normalizeOrgId, orgRootFor, readOwner } from '../roots/index.ts';
import {
  findOwnRoot,
  findRoundedRoot,
  installsOf,
  mayHideAnother,
  switchBlockReason,
  type WorkParts,
} from '../sign-in/index.ts';
import type { OrgApi } from './api.ts';
import { identityPickStatus, spendTicket } from './identity-pick.ts';
import { readStanding, type Standing } from './standing.ts';

export interface SwitchParts extends WorkParts, Pick<OrgApi, 'listMyOrgs'> {
  exit: RootExit;
}

const refused = (error: string): OrgSwitchReply => ({ ok: false, error });
const isBusy = () => authBusy() || isBackendUpdateInFlight();

/** Lets one switch in at a time, and only while nothing is at work that it would end. */
export async function admitSwitch(parts: SwitchParts, request: unknown): Promise<OrgSwitchReply> {
  if (isBusy() || rootTransition.admitting) return refused('switch-busy');
  const isSameRoot = captureRootLease(rootUnavailable);
  // Nothing is awaited between the test of this flag and setting it, so of two requests at once
  // the second gets 'switch-busy'. The finally block frees it after a refusal or an error, too.
  rootTransition.admitting = true;
  try {
    const blocked = await switchBlockReason(parts);
    if (blocked) return refused(blocked);
    if (!isSameRoot()) return refused('org-context-changed');
    // switchBlockReason has waited, and other work may have begun in that time.
    if (isBusy()) return refused('switch-busy');
    // Taken after the refusals above, which therefore go back as plain replies. The switch itself
    // runs with complete.operation, and its reply, even a refusal, passes through complete.
    const complete = captureOrgSwitchControlCompletion();
    // The guard of the requests opens the envelope.
    return complete(await switchWorkIdentity(parts, request, complete.operation)) as OrgSwitchReply;
  } finally {
    rootTransition.admitting = false;
  }
}

async function switchWorkIdentity(parts: SwitchParts, request: unknown, operation?: object): Promise<OrgSwitchReply> {
  const early = obstacle(parts);
  if (early) return refused(early);
  if (!isSwitchRequest(request)) return refused('invalid-input');
  const standing = readStanding();
  if (typeof standing === 'string') return refused(standing);
  const isSameRoot = captureRootLease(isRootLocked);
  const ticket = request.identityPickTicket;
  if (ticket !== undefined && !isPendingTicket(ticket)) return refused('org-context-changed');

  const target = await (request.target === 'org' ? orgRoot(parts, standing, request.orgId) : personalRoot(standing));
  // Comes before the look at target: after a change of root, even a refusal found by the lookup
  // would speak of the old one.
  if (!isSameRoot()) return refused('org-context-changed');
  if (typeof target !== 'string') return target;
  const late = obstacle(parts);
  if (late) return refused(late);

  const login = { target, token: standing.token, accountId: standing.accountId, proven: true };
  const deps = createSwitchDeps(parts.exit);
  if (request.target === 'personal') return switchToAccountRoot(login, deps, operation);
  // Last of all steps: after a switch that failed, the choice is still open.
  const markLoginCompletedAt = (root: string) => {
    deps.markLoginCompletedAt(root);
    // Spent after the completion mark, so an error in marking leaves the ticket pending. If
    // spending fails, the switch still stands and only a warning is logged.
    if (ticket && !spendTicket(standing, ticket)) console.warn('[identity-choice] completion not persisted');
  };
  return switchToOrgRoot({ ...login, orgId: request.orgId }, { ...deps, markLoginCompletedAt }, operation);
}

/** Asked again after each wait. */
function obstacle({ activeRunCount }: WorkParts): string | undefined {
  // The first match names the reason: in remote mode with two active runs the answer is
  // 'remote-mode'.
  if (isBackendUpdateInFlight() || accountTransitionBlocked()) return 'switch-busy';
  if (isRemoteMode()) return 'remote-mode';
  return activeRunCount() > 0 ? 'runs-active' : undefined;
}

const isSwitchRequest = (value: unknown): value is OrgSwitchRequest =>
  isRecord(value) && (value.target === 'personal' || (value.target === 'org' && normalizeOrgId(value.orgId) !== null));

function isPendingTicket(ticket: string): boolean {
  const status = identityPickStatus();
  return status.ok && status.ticket === ticket;
}

/** Only the service says who may work for an organisation. */
async function orgRoot(parts: SwitchParts, standing: Standing, orgId: string): Promise<string | OrgSwitchReply> {
  const list = await parts.listMyOrgs();
  if (!list.ok) return refused('org-status-unavailable');
  const access = list.orgs.find((org) => org.orgId === orgId)?.access;
  // An organisation that isn't in the list has no access entry, and is answered with
  // 'membership-left'; a listed one without access keeps its own reasons.
  if (!access?.ok) return { ...refused('org-access-denied'), reasons: access?.reasons ?? ['membership-left'] };
  const { installRoot, accountId, token } = standing;
  const named = orgRootFor(installRoot, accountId, orgId);
  // The short way, which spares asking for the installs: the folder has a readable owner and
  // mayHideAnother raises no doubt.
  if (readOwner(named) !== null && !mayHideAnother(named, accountId)) return named;
  const rootsOf = (id: string) => [orgRootFor(installRoot, id, orgId)];
  const earlier = await findRoundedRoot(accountId, rootsOf, () => installsOf(token));
  // Undecided must not fall back to the named folder, since an earlier root might then be passed
  // over. Only a search that found nothing does so.
  return earlier === 'undecided' ? refused('org-status-unavailable') : (earlier?.root ?? named);
}

/** Found as at a sign-in, also under a damaged owner file: a new root would hide the conversations in the old one. */
async function personalRoot({ installRoot, accountId, token }: Standing): Promise<string | OrgSwitchReply> {
  const own = await findOwnRoot(installRoot, accountId, () => installsOf(token));
  return own === 'undecided'
    ? refused('org-status-unavailable')
    : (own?.root ?? accountRootFor(installRoot, accountId));
}
