import { randomUUID } from 'node:crypto';
import { answer, type Question } from '../../model/server.ts';
import { type Routes, refuse, signedIn } from '../route.ts';
import { balanceOf } from './billing.ts';

const PRICE = { promptTokens: 100, completionTokens: 50, cacheTokens: 0, microYuan: 1234 };

export const relayRoutes: Routes = {
  'POST /tokens': signedIn(({ records, account: { accountId } }) => {
    const issued = Object.keys(records.relayTokens).find((token) => records.relayTokens[token] === accountId);
    const token = issued ?? `sk-relay-${randomUUID()}`;
    records.relayTokens[token] = accountId;
    return { body: { token, attributed: true } };
  }),

  /** The practice model answers, and each call costs the same. */
  'POST /quorvel/newapi/v1/chat/completions': async ({ records, bearer, body, response }) => {
    const account = records.accounts.find(({ accountId }) => accountId === records.relayTokens[bearer]);
    if (!account) return refuse(401, 'invalid_token');
    if (balanceOf(records, account) <= 0) return refuse(402, 'insufficient_balance');
    const question = body as Question;
    records.usage.push({
      id: randomUUID(),
      accountId: account.accountId,
      model: question.model,
      ...PRICE,
      occurredAt: Date.now(),
    });
    await answer(question, response);
    return undefined;
  },
};
