/*
 * Passes a page's screencast frames on at the pace of whoever draws them. After one picture event
 * the next waits for `drawn`, and a later frame overwrites the waiting one.
 */
import type { ViewEvent, ViewSize } from '../../shared/web-view.ts';
import type { PageTarget } from '../browser/page-target.ts';

/** A page's pictures, one at a time: of those that come while one is drawn, only the newest is sent. */
export function streamPictures(page: PageTarget, onEvent: (event: ViewEvent) => void) {
  let drawing = false;
  let newest: string | undefined;

  function offer(): void {
    if (drawing || newest === undefined) return;
    drawing = true;
    onEvent({ type: 'picture', jpeg: newest });
    newest = undefined;
  }

  page.on(({ method, params }) => {
    if (method !== 'Page.screencastFrame') return;
    // Acknowledged even if it is never drawn, since the browser holds back further frames while
    // earlier ones go unanswered.
    page.tell('Page.screencastFrameAck', { sessionId: params.sessionId });
    newest = params.data;
    offer();
  });

  return {
    drawn(): void {
      drawing = false;
      offer();
    },
    show(size: ViewSize | null): void {
      // Stopped in every case: null or a zero side ends here, and a new size starts a fresh
      // stream.
      page.tell('Page.stopScreencast');
      if (!size?.width || !size.height) return;
      const { width, height, scale } = size;
      page.tell('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: scale, mobile: false });
      page.tell('Page.startScreencast', { format: 'jpeg', quality: 90 });
    },
  };
}
