import type { ComponentType } from 'react';

/** The account opens the settings and shows in them, so the shell hands its sections in. */
export interface AccountSections {
  panes: Record<'account' | 'organization', ComponentType>;
  useOffered(online: boolean): boolean;
}

export const NO_ACCOUNT: AccountSections = {
  panes: { account: () => null, organization: () => null },
  useOffered: () => false,
};
