/**
 * The maker's account: signing in and out, who is signed in, the balance, and the work identity.
 *
 * - An open order is kept until it is paid, expired or discarded. Once its code has run out, only the service tells. If that
 *   says nothing, the order is given up five minutes later.
 * - A discarded order can be paid until the service has closed it: it is asked until then, and the bills warn of it.
 */

export { useMoneyLeft } from './account-store.ts';
export { balanceIn, balancePromptState, LOW_BALANCE_YUAN, resolveLowBalanceYuan } from './balance.ts';
export { accountPortConflictHint } from './error-texts.ts';
export { OrgIdentityPane } from './organization/pane.tsx';
export { type IdentityPick, useIdentityPick } from './organization/pick.ts';
export { ACCOUNT_SECTIONS } from './sections.ts';
export { SidebarAccount } from './sidebar-account.tsx';
export { SignInForm } from './sign-in-form.tsx';
export { subscribeLoginGateRefresh } from './signals.ts';
export { useSignIn } from './use-sign-in.ts';
