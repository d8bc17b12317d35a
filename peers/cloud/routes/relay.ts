/*
 * Issues relay tokens and plays the model gateway that accepts them. The bearer decides who pays:
 * the organisation if it is one of its tokens, otherwise the account that the token belongs to.
 * The charge comes before the model speaks, so a refusal can still be sent as an ordinary answer.
 * Without a refusal the model writes to the response itself, and undefined goes back to the
 * service.
 */
import { randomUUID } from 'node:crypto';
import { answer, type Question } from '../../model/server.ts';
import type { Records } from '../records.ts';
import { type Answer, type Routes, refuse, signedIn } from '../route.ts';
import { balanceOf } from './billing.ts';
import { chargeOrganization } from './organizations.ts';

const PRICE = { promptTokens: 100, completionTokens: 50, cacheTokens: 0, microYuan: 1234 };

export const relayRoutes: Routes = {
  'POST /tokens': signedIn(({ records, account: { accountId } }) => {
    // An account keeps its token: a second request finds the one already issued and returns it.
    const issued = Object.keys(records.relayTokens).find((token) => records.relayTokens[token] === accountId);
    const token = issued ?? `sk-relay-${randomUUID()}`;
    records.relayTokens[token] = accountId;
    return { body: { token, attributed: true } };
  }),

  'GET /quorvel/newapi/v1/models': ({ records, bearer }) =>
    Object.hasOwn(records.relayTokens, bearer) || Object.hasOwn(records.orgTokens, bearer)
      ? { body: { object: 'list', data: records.catalog.models.map(({ model }) => ({ id: model, object: 'model' })) } }
      : refuse(401, 'invalid_token'),

  /** The practice model answers, and each call costs the same. */
  'POST /quorvel/newapi/v1/chat/completions': async ({ records, bearer, body, response }) => {
    const question = body as Question;
    const refusal = Object.hasOwn(records.orgTokens, bearer)
      ? chargeOrganization(records, bearer, question.model, PRICE.microYuan)
      : chargeAccount(records, bearer, question.model);
    if (!refusal) await answer(question, response);
    return refusal;
  },
};

function chargeAccount(records: Records, token: string, model: string): Answer {
  const account = records.accounts.find(({ accountId }) => accountId === records.relayTokens[token]);
  if (!account) return refuse(401, 'invalid_token');
  if (balanceOf(records, account) <= 0) return refuse(402, 'insufficient_balance');
  // Nothing is subtracted here, unlike for an organisation: the usage row carries the price,
  // spread in from PRICE.
  records.usage.push({ id: randomUUID(), accountId: account.accountId, model, ...PRICE, occurredAt: Date.now() });
  return undefined;
}
