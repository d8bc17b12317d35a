import type { OstrelApi, VoiceApi, VoiceDevApi } from '../bridge/index.ts';

declare global {
  interface Window {
    /** All that the interface can ask of the main process; there before the page's own scripts run. */
    readonly ostrelAPI: OstrelApi;
    readonly quorvelRealtimeVoice: VoiceApi;
    /** Only in a run with the voice test bench. */
    readonly quorvelRealtimeVoiceDev?: VoiceDevApi;
    readonly shellInfo?: {
      process: { platform: string };
      /** Closing the window doesn't end the application. */
      outlivesWindow: boolean;
    };
  }
}
