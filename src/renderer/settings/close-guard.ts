import { createContext, useContext } from 'react';

/** Holds the closing back by answering true, and must then call `proceed` itself once nothing would be lost. */
export type CloseInterceptor = (proceed: () => void) => boolean;

export const SettingsCloseGuardContext = createContext<{ setInterceptor(interceptor?: CloseInterceptor): void }>({
  setInterceptor() {},
});

/** Lets the pane that is shown keep the settings open. One interceptor at a time. */
export function useSettingsCloseGuard() {
  return useContext(SettingsCloseGuardContext);
}
