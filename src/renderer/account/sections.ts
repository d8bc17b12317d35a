import type { AccountSections } from '../settings/index.ts';
import { AccountPane } from './account-pane.tsx';
import { useAccountOffered } from './account-store.ts';
import { OrgIdentityPane } from './organization/pane.tsx';

/** What the account adds to the settings. */
export const ACCOUNT_SECTIONS: AccountSections = {
  panes: { account: AccountPane, organization: OrgIdentityPane },
  useOffered: useAccountOffered,
};
