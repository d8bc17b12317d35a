/** A tab and its page name each other for screen readers. */
export const tabId = (runId: string) => `tab-${runId}`;
export const panelId = (runId: string) => `panel-${runId}`;
