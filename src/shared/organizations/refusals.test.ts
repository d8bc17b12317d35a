import { expect, test } from 'vitest';
import { plainText } from '../i18n/translate.ts';
import { organizationZh } from '../i18n/zh-CN/organization.ts';
import { describeOrganizationError } from './refusals.ts';

const t = (key: string, values?: Record<string, string>) =>
  plainText({ 'zh-CN': { organization: organizationZh } }, key, 'zh-CN', values);
const refusal = (status: number, code: unknown, reasons: unknown = [], more = {}) =>
  `HTTP ${status}: ${JSON.stringify({ error: { code, reasons, ...more } })}`;

test.each([
  [refusal(402, 'org_balance_exhausted'), '组织余额不足，请联系组织管理员。'],
  [refusal(402, 'daily_usage_limit'), '组织今日额度已用完，请联系管理员。'],
  [refusal(503, 'model_pricing_unavailable'), '当前模型计价配置不可用，请联系组织管理员。'],
  [refusal(403, 'org_access_denied'), '组织使用资格不可用，请联系组织管理员。'],
  [
    refusal(403, 'org_access_denied', ['org-closed', 'membership-left']),
    '组织使用资格不可用：组织已关闭;你已不在该组织，请联系组织管理员。',
  ],
  [refusal(402, 'daily_usage_limit', ['org-closed']), null],
  [refusal(500, 'org_access_denied'), null],
  [refusal(403, ['org_access_denied']), null],
  [refusal(403, 'org_access_denied', ['org-closed', 'org-closed']), null],
  [refusal(403, 'org_access_denied', ['constructor']), null],
  [refusal(403, 'org_access_denied', [], { message: 'Denied' }), '组织使用资格不可用，请联系组织管理员。'],
  [refusal(403, 'org_access_denied', [], { hint: '' }), null],
  [`${refusal(402, 'org_balance_exhausted')} `, null],
  [`The tool said: ${refusal(402, 'org_balance_exhausted')}`, null],
  ['HTTP 402: {broken}', null],
])('%s', (text, words) => expect(describeOrganizationError(text, t)).toBe(words));
