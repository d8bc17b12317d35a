/*
 * Lets components below the provider open a profile's editor by name, through a hook. One request
 * holds the name and whether the editor is visible: opening sets it, closing only hides it, and it
 * goes once the dialog has left. The editor's code is loaded when first needed, and it is keyed by
 * name, so another profile starts with fresh state.
 */
import { createContext, lazy, type ReactNode, Suspense, useContext, useMemo, useState } from 'react';
import type { ProfileSummary } from '../../../shared/engine/profiles.ts';
import { ErrorBoundary } from '../../ui/index.ts';

const ProfileModal = lazy(() => import('./profile-modal.tsx'));

interface ProfileModalService {
  openProfile(name: string): void;
  closeProfile(): void;
}

interface ProfileModalProviderProps {
  profiles: readonly ProfileSummary[];
  reload(): unknown;
  /** Closes the profile's tabs and deletes it. Never rejects. */
  deleteProfile(name: string): Promise<{ success: boolean; error?: string }>;
  children: ReactNode;
}

const ProfileModalContext = createContext<ProfileModalService | null>(null);

export function useProfileModal(): ProfileModalService {
  const service = useContext(ProfileModalContext);
  // Fails at once, where the hook is used, and not later at a click.
  if (!service) throw new Error('useProfileModal must be used within a ProfileModalProvider');
  return service;
}

/** Holds the one profile editor of the window. What it changes shows everywhere, since all read the same list. */
export function ProfileModalProvider({ profiles, reload, deleteProfile, children }: ProfileModalProviderProps) {
  // Null while no editor is mounted. If the profile is opened again while its dialog is leaving,
  // the request is visible once more and the end of that exit keeps it.
  const [request, setRequest] = useState<{ name: string; visible: boolean } | null>(null);
  // Stays the same object throughout, so a newly read list doesn't by itself render the hook's
  // users again.
  const service = useMemo<ProfileModalService>(
    () => ({
      openProfile: (name) => setRequest({ name, visible: true }),
      // The name is kept, so the dialog still has its profile to show on the way out.
      closeProfile: () => setRequest((held) => held && { ...held, visible: false }),
    }),
    [],
  );
  return (
    <ProfileModalContext value={service}>
      {children}
      {request && (
        <ErrorBoundary key={request.name} fallback={() => null}>
          <Suspense>
            <ProfileModal
              name={request.name}
              profile={profiles.find(({ id }) => id === request.name)}
              open={request.visible}
              onClose={service.closeProfile}
              onExited={() => setRequest((held) => (held?.visible ? held : null))}
              onChanged={reload}
              remove={() => deleteProfile(request.name)}
            />
          </Suspense>
        </ErrorBoundary>
      )}
    </ProfileModalContext>
  );
}
