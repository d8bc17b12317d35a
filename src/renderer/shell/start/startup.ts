import type { ComponentType } from 'react';

/** What the window shows. A restricted one shows the account recovery and loads nothing of the application. */
export async function loadStartup(): Promise<ComponentType> {
  const restricted = new URLSearchParams(window.location.search).get('account-recovery') === '1';
  const { default: Page } = await (restricted ? import('./account-recovery.tsx') : import('./app.tsx'));
  return Page;
}
