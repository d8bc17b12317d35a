import type { AppWindow, Platform } from '../../platform/types.ts';
import { createBenchHandlers } from '../voice/index.ts';
import { CONTENT_POLICY } from './content-policy.ts';
import type { Desktop } from './launch.ts';
import { registerChannels } from './registry.ts';

/** The voice test bench in place of the application: one window, no data root and no engine. */
export function createRealtimeVoicePreview(platform: Platform): Desktop {
  const { app, windows, requests } = platform;
  let window: AppWindow | undefined;

  async function openRealtimeVoicePreview(): Promise<void> {
    await app.start();
    const args = { 'quorvel-realtime-voice-dev': true };
    window = windows.open({ args, policy: CONTENT_POLICY, query: { 'realtime-dev': '1' } });
    window.on('loadFailed', () => app.exit(1));
  }

  return {
    startMainProcess() {
      registerChannels(requests, () => 'local', [{ everywhere: createBenchHandlers(platform) }]);
      app.onAllWindowsClosed(app.quit);
      openRealtimeVoicePreview().catch((error) => {
        console.error('[voice-preview] no window:', error);
        app.exit(1);
      });
    },
    activateMainWindow() {
      window?.activate();
      return window !== undefined;
    },
    closeMainWindow: app.quit,
  };
}
