import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import './settings/appearance.ts';
import { adoptSavedLocale, fetchTexts } from './i18n/index.ts';
import { AccountStartup } from './shell/start/account-startup.tsx';
import { keepEarlyAnnouncement } from './shell/start/announcement.tsx';

keepEarlyAnnouncement();
void adoptSavedLocale();
// The document's own splash stands meanwhile. Not awaited at the top: the language's file may import from this one.
void fetchTexts().then(render);

async function render() {
  const root = document.getElementById('root');
  if (!root) return;
  const isVoicePreview = window.quorvelRealtimeVoiceDev && new URLSearchParams(location.search).has('realtime-dev');
  const Page = isVoicePreview ? (await import('./voice/bench/preview.tsx')).RealtimeVoicePreview : AccountStartup;
  createRoot(root).render(
    <StrictMode>
      <Page />
    </StrictMode>,
  );
}
