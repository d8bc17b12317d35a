import type { OstrelApi } from '../bridge/index.ts';

declare global {
  interface Window {
    /** All that the interface can ask of the main process; there before the page's own scripts run. */
    readonly ostrelAPI: OstrelApi;
  }
}
