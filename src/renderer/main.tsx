import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import './settings/appearance.ts';
import { adoptSavedLocale } from './i18n/index.ts';
import { AccountStartup } from './shell/start/account-startup.tsx';

adoptSavedLocale();

const root = document.getElementById('root');
if (root) {
  createRoot(root).render(
    <StrictMode>
      <AccountStartup />
    </StrictMode>,
  );
}
