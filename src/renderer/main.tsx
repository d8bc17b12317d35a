/*
 * Prepares the page, then loads its component and the texts of the current language side by side,
 * and draws once both are there. `fetchTexts` never rejects, so missing texts do not hold up the
 * drawing.
 */
import { type ComponentType, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import './settings/appearance.ts';
import { copyWithoutLook } from './copying/index.ts';
import { adoptSavedLocale, fetchTexts } from './i18n/index.ts';
import { letCaretRest } from './resting-caret.ts';
import { keepEarlyAnnouncement } from './shell/start/announcement.tsx';
import { loadStartup } from './shell/start/startup.ts';

keepEarlyAnnouncement();
void adoptSavedLocale();
letCaretRest();
copyWithoutLook();
// The document's own splash stands meanwhile. Not awaited at the top: what is loaded may import from this file.
void Promise.all([loadPage(), fetchTexts()]).then(([Page]) => render(Page));

async function loadPage(): Promise<ComponentType> {
  // Needs both the flag on `window` and the parameter in the address, whose value does not matter.
  // The preview's code is imported only then.
  const isVoicePreview = window.quorvelRealtimeVoiceDev && new URLSearchParams(location.search).has('realtime-dev');
  return isVoicePreview ? (await import('./voice/bench/preview.tsx')).RealtimeVoicePreview : loadStartup();
}

function render(Page: ComponentType): void {
  const root = document.getElementById('root');
  if (!root) return;
  createRoot(root).render(
    <StrictMode>
      <Page />
    </StrictMode>,
  );
}
