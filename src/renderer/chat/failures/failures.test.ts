import { expect, onTestFinished, test, vi } from 'vitest';
import { t } from '../../i18n/index.ts';
import { balanceState, createBalanceWatch } from './balance.ts';
import { assertModelHealthAvailable } from './model-outage.ts';
import { adviceFor, failureInWords, formatErrorMessage, taskFailure } from './turn-errors.ts';

function mainAnswers(api: object) {
  vi.stubGlobal('ostrelAPI', api);
  onTestFinished(() => void vi.unstubAllGlobals());
}

const paidByOrg = (current = true) => ({ managedRelay: true, orgRequest: { orgId: '5', isCurrent: () => current } });
const ORG_IS_OUT = 'HTTP 402: {"error":{"code":"org_balance_exhausted","reasons":[]}}';

test.each([
  [ORG_IS_OUT, paidByOrg(), 'organization.refusals.balance'],
  [ORG_IS_OUT, paidByOrg(false), 'errors.relayDenied'],
  [ORG_IS_OUT, { managedRelay: true }, 'errors.balanceExhausted'],
  ['HTTP 402: Insufficient Balance', paidByOrg(), 'errors.relayDenied'],
  ['HTTP 402: pay_first', { managedRelay: true }, 'errors.balanceExhausted'],
  ['HTTP 402: pay_first', { managedRelay: true, requestRoute: 'byok' }, undefined],
  ['HTTP 403: insufficient_user_quota', { requestRoute: 'managed' }, 'errors.balanceExhausted'],
  ['HTTP 403: insufficient_user_quota', {}, undefined],
  ['HTTP 403: not in your region', { requestRoute: 'managed' }, 'errors.relayDenied'],
  ['HTTP 401: invalid_token', { requestRoute: 'managed' }, 'errors.relayTokenEnded'],
  ['managed_credential_origin_mismatch', paidByOrg(), 'errors.keyConflict'],
  ['org-runtime-policy-unavailable', {}, 'organization.refusals.noPolicy'],
  ['request payload too large; remote-mode-folder', {}, 'errors.payloadTooLarge'],
  ['managed_credential_origin_mismatch insufficient_balance', {}, 'errors.keyConflict'],
  ['HTTP 402: Insufficient Balance', {}, 'errors.balanceExhaustedThere'],
  ['HTTP 402: insufficient_balance', { managedRelay: true, requestRoute: 'byok' }, 'errors.balanceExhaustedThere'],
  ['HTTP 402: daily_usage_limit', { managedRelay: true }, 'errors.dailyLimit'],
  ['HTTP 402: daily_usage_limit', { requestRoute: 'managed' }, 'errors.dailyLimit'],
  ['HTTP 402: daily_usage_limit', {}, undefined],
  ['HTTP 429: You exceeded your current quota, please check your plan', {}, 'errors.balanceExhaustedThere'],
  ['Incorrect API key provided', { requestRoute: 'managed' }, 'errors.relayRefused'],
  ['Incorrect API key provided', {}, undefined],
  ['HTTP 401: invalid_token', paidByOrg(), 'errors.relayTokenEnded'],
  ['HTTP 401: wrong key', { managedRelay: true, requestRoute: 'byok' }, undefined],
  ['OperationalError: database or disk is full', {}, 'errors.diskFull'],
  ['OperationalError: database or disk is full', { elsewhere: true }, 'remote.diskFull'],
  ['APIConnectionError: ECONNREFUSED', { provider: 'custom:quorvel-box-chat' }, 'errors.boxUnreachable'],
  ['APIConnectionError: ECONNREFUSED', { provider: 'custom:mine' }, undefined],
])('%s with %j', (error, context, key) => {
  expect(formatErrorMessage(error, { managedRelay: false, ...context })).toBe(
    key ? t(key, undefined, { reason: error }) : error,
  );
});

test.each([
  ['HTTP 402: {"error":{"message":"insufficient_balance"}}', '余额已用尽。请充值后重新运行任务。'],
  [
    'APIConnectionError: [Errno -2]',
    '连不上这个模型。请检查网络后重新运行任务。如果自己的服务器换了地址，请在“提供商”中更正地址；计划任务还需点击“使用当前模型”。（APIConnectionError: [Errno -2]）',
  ],
  [
    'HTTP 401: {"error":{"message":"Wrong key"}}',
    '提供商拒绝了这个模型的密钥。请检查密钥，或换一个模型。（HTTP 401: Wrong key）',
  ],
  ['Waits for Li Ming', 'Waits for Li Ming'],
])('a task that ended with %s', (error, words) => expect(taskFailure(error)).toBe(words));

test('the relay’s own words stand for its refusal', () => {
  const error = 'HTTP 403: {"error":{"code":"forbidden","message":"Not in your region"}}';
  const reason = 'Not in your region';
  expect(formatErrorMessage(error, { managedRelay: true })).toBe(t('errors.relayDenied', undefined, { reason }));
});

test.each([
  ['HTTP 401: {"error":{"message":"Wrong key","code":null}}', 'HTTP 401: Wrong key'],
  ['HTTP 500: {"detail":"x"}', 'HTTP 500: {"detail":"x"}'],
  ['HTTP 502: {"error":', 'HTTP 502: {"error":'],
])('%s is read as %s', (error, words) => expect(failureInWords(error)).toBe(words));

test.each([
  ["HTTP 400: This model's maximum context length is 65536 tokens.", 'turns.advice.length'],
  ['HTTP 404: The model `m` does not exist', 'turns.advice.model'],
  ['HTTP 404: <html>Not Found</html>', 'turns.advice.address'],
  ['HTTP 403: This model needs another key', 'turns.advice.key'],
  ['Connection error.', 'turns.advice.unreachable'],
  ['[Errno 111] Connection refused', 'turns.advice.unreachable'],
])('what helps against %s', (error, advice) => expect(adviceFor(error)).toBe(advice));

test.each([
  ['APIConnectionError: ECONNREFUSED', 'turns.advice.givenUp'],
  ['HTTP 401: Incorrect API key provided', 'turns.advice.givenUp'],
  ['HTTP 404: Not Found', 'turns.advice.givenUp'],
  ['HTTP 429: Too many requests', 'turns.advice.limit'],
])('what helps against %s where the chat’s model was given up', (error, advice) =>
  expect(adviceFor(error, true)).toBe(advice),
);

test('only an outage keeps a request back, and a check that fails keeps none', async () => {
  const validateChatReadiness = vi.fn().mockRejectedValueOnce(new Error('down'));
  validateChatReadiness.mockResolvedValueOnce({ ok: false, code: 'MISSING_API_KEY' });
  validateChatReadiness.mockResolvedValueOnce({ ok: false, code: 'MODEL_OUTAGE' });
  mainAnswers({ validateChatReadiness });
  const check = () => assertModelHealthAvailable('default', { provider: 'deepseek', model: 'm', baseUrl: '' });
  await check();
  await check();
  await expect(check()).rejects.toMatchObject({ code: 'MODEL_OUTAGE' });
});

test.each([
  [{ ok: true, balanceYuan: 0 }, 'empty'],
  [{ ok: true, balanceYuan: 1.999, lowBalanceYuan: -1 }, 'low'],
  [{ ok: true, balanceYuan: 2 }, 'ok'],
  [{ ok: false, balanceYuan: 0 }, 'unavailable'],
  [new Error('timeout'), 'unavailable'],
  [new Error('not-available'), 'loading'],
])('a balance of %o is %s', async (reply, state) => {
  mainAnswers({
    relayBillingActive: async () => true,
    billingBalance: async () => (reply instanceof Error ? Promise.reject(reply) : reply),
  });
  const watch = createBalanceWatch();
  await watch.refresh();
  expect(balanceState(watch.get())).toBe(state);
});
