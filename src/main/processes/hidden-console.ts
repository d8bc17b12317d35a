/** No console window on Windows. */
export const HIDDEN_SUBPROCESS_OPTIONS = { windowsHide: true };
