import { lazy, Suspense } from 'react';
import { SplashScreen } from './splash.tsx';

const App = lazy(() => import('./app.tsx'));
const AccountRecovery = lazy(() => import('./account-recovery.tsx'));

const asked = () => new URLSearchParams(window.location.search).get('account-recovery') === '1';

/** A restricted window shows the account recovery and loads nothing of the application. */
export function AccountStartup({ restricted = asked() }: { restricted?: boolean }) {
  return <Suspense fallback={<SplashScreen />}>{restricted ? <AccountRecovery /> : <App />}</Suspense>;
}
