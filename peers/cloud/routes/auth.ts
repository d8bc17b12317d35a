import { randomUUID } from 'node:crypto';
import { INVITED_PHONE, invite } from '../org-records.ts';
import { type Routes, refuse, signedIn } from '../route.ts';

/** Signs any number in. */
export const CODE = '123456';

const isPhone = (value: unknown): value is string => typeof value === 'string' && /^1[3-9]\d{9}$/.test(value);

export const authRoutes: Routes = {
  'POST /auth/otp': ({ body }) => (isPhone(body.phone) ? { body: {} } : refuse(400, 'invalid-phone')),

  'POST /auth/sessions'({ records, body: { phone, code } }) {
    if (!isPhone(phone)) return refuse(400, 'invalid-phone');
    if (code !== CODE) return refuse(400, 'wrong-code');
    let account = records.accounts.find((known) => known.phone === phone);
    if (account?.deleted) return refuse(403, 'account-deleted');
    if (!account) {
      account = { accountId: String(1001 + records.accounts.length), phone, installs: [] };
      records.accounts.push(account);
      if (phone === INVITED_PHONE) invite(records, phone, 'Practice Company');
    }
    const sessionToken = `session-${randomUUID()}`;
    records.sessions[sessionToken] = account.accountId;
    return { body: { sessionToken, accountId: account.accountId } };
  },

  'POST /auth/bindings': signedIn(({ account, body: { installId } }) => {
    if (typeof installId !== 'string' || !installId) return refuse(400, 'invalid-input');
    if (!account.installs.includes(installId)) account.installs.push(installId);
    return { body: {} };
  }),

  'GET /auth/me': signedIn(({ account: { accountId, phone, installs } }) => ({
    body: { accountId, phone: `${phone.slice(0, 3)}****${phone.slice(7)}`, installs },
  })),

  'DELETE /auth/sessions/current': signedIn(({ records, bearer }) => {
    delete records.sessions[bearer];
    return { body: {} };
  }),

  'DELETE /auth/account': signedIn(({ account }) => {
    account.deleted = true;
    return { body: {} };
  }),
};
