/*
 * Asks the account service about organisations and invitations and turns its replies into typed
 * results. Each operation goes through `ask`, which makes one call, returns a failure as
 * `orgFailureOf` words it, and otherwise lets a reader judge the data. An invitation's id is
 * checked first, since it becomes part of the path.
 */
import { isDecimalId, type OrgApiResult } from '../../shared/organizations/records.ts';
import { type AccountCall, orgFailureOf } from '../cloud/index.ts';
import { readAccepted, readDeclined, readInvitation, readInvitations, readOrgs } from './replies.ts';

/**
 * Gets the data and the id that was asked for. An empty object is truthy, so it means success with
 * nothing to add; only false refuses.
 */
type Reader<Success> = (data: Record<string, unknown>, id: string) => Success | false;

export type OrgApi = ReturnType<typeof createOrgApi>;

/** The account's organisations and invitations. No request is ever sent twice. */
export function createOrgApi(orgCall: AccountCall) {
  async function ask<Success>(
    method: 'GET' | 'POST',
    path: string,
    read: Reader<Success>,
    id = '',
  ): Promise<OrgApiResult<Success>> {
    const reply = await orgCall(path, { method });
    const failure = orgFailureOf(reply);
    if (failure) return failure;
    const success = read(reply.data, id);
    return success ? { ok: true, ...success } : { ok: false, error: 'invalid-response' };
  }

  const aboutInvitation =
    <Success>(method: 'GET' | 'POST', action: string, read: Reader<Success>) =>
    async (id: unknown): Promise<OrgApiResult<Success>> =>
      isDecimalId(id) ? ask(method, `/me/invitations/${id}${action}`, read, id) : { ok: false, error: 'invalid-input' };

  return {
    listMyOrgs: () => ask('GET', '/me/organizations', readOrgs),
    listMyInvitations: () => ask('GET', '/me/invitations', readInvitations),
    getMyInvitation: aboutInvitation('GET', '', readInvitation),
    acceptInvitation: aboutInvitation('POST', '/accept', readAccepted),
    declineInvitation: aboutInvitation('POST', '/decline', readDeclined),
  };
}
