import type { Caller, Port, WebViews } from '../../platform/types.ts';
import { isAllowedWebviewUrl } from './web-addresses.ts';

/** Gives each line that a preview panel opens a web view, for as long as the line stands. */
export function serveWebPreviews(webViews: WebViews, rootUnavailable: () => boolean) {
  return (_: Caller, port: Port, scale: number): void => {
    if (rootUnavailable()) {
      port.close(); // Lines pass no guard of their own.
      return;
    }
    const view = webViews.open({
      scale: Math.min(Math.max(Number(scale) || 1, 1), 4),
      allows: (address) => isAllowedWebviewUrl(address, true),
      onEvent: port.post,
    });
    port.onMessage = view.send;
    port.onClose = view.close;
  };
}
