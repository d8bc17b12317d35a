/*
 * Holds one session management controller for its owner and tabs and hands it down by context. The
 * sidebar's overlay is drawn after the children and gets the same controller, so a menu opened
 * from a row shows there.
 */
import { createContext, type ReactNode, useContext, useLayoutEffect, useMemo, useState } from 'react';
import { createSessionManagement, type SessionManagementController } from './controller.ts';
import { SessionOverlay } from './overlay.tsx';
import { createPins } from './pins.ts';
import type { OpenSessions, SessionOwner } from './types.ts';

const Context = createContext<SessionManagementController | null>(null);

interface SessionManagementProviderProps extends SessionOwner {
  tabs: OpenSessions;
  children: ReactNode;
}

export function SessionManagementProvider({
  profile,
  source,
  revision,
  tabs,
  children,
}: SessionManagementProviderProps) {
  // Kept apart from the memo, so that the pins outlive a change of controller.
  const [pins] = useState(createPins);
  const management = useMemo(
    () => createSessionManagement({ profile, source, revision }, pins, tabs),
    [profile, source, revision, pins, tabs],
  );
  // Runs before the browser paints, and again for each new controller; a function that serve
  // returns is run as cleanup for the old one.
  useLayoutEffect(() => management.serve(), [management]);
  return (
    <Context value={management}>
      {children}
      <SessionOverlay management={management} origin="sidebar" />
    </Context>
  );
}

/** Another controller after each change of profile or connection; none outside the main screen. */
export const useSessionManagement = (): SessionManagementController | null => useContext(Context);
