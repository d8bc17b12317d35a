import { useEffect, useState, useSyncExternalStore } from 'react';
import { SessionDeletionDialog } from '../deletion/deletion-dialog.tsx';
import type { SessionDeletionRequest } from '../deletion/exchange.ts';
import { deletionOwnership } from '../deletion/ownership.ts';
import type { SessionManagementController } from './controller.ts';

interface ManagedDeletionProps {
  management: SessionManagementController;
  request: SessionDeletionRequest;
  onScopeChanged?(resultUnknown?: boolean): void;
  onClose(): void;
}

/** Some of what makes a tab busy is told to nobody, so it is looked at again and again. */
function lookOften(look: () => void): () => void {
  const timer = setInterval(look, 200);
  return () => clearInterval(timer);
}

/** The deletion dialog for rows of a list: it waits for conversations that are answering, and takes their tabs along. */
export function ManagedDeletion({ management, request, onScopeChanged, onClose }: ManagedDeletionProps) {
  const { tabs } = management;
  const { profile } = request;
  const ids = useWithOpenSegments(management, request);
  const busy = useSyncExternalStore(lookOften, () =>
    tabs
      .openSessionIds(profile)
      .filter((id) => ids.includes(id) && tabs.isDeletingBusySession(id, profile))
      .join('\n'),
  );
  const busyTitles = busy === '' ? [] : busy.split('\n').map((id) => tabs.openSessionTitle(id, profile));
  return (
    <SessionDeletionDialog
      request={request}
      blocked={busyTitles.length > 0}
      busyTitles={busyTitles}
      unsent={tabs.openSessionIds(profile).flatMap((id) => (ids.includes(id) ? tabs.unsentIn(id, profile) : []))}
      current={management.isCurrent}
      onScopeChanged={onScopeChanged}
      onCancel={onClose}
      onDeleted={() => {
        management.recordDeletion(ids, profile);
        onClose();
      }}
    />
  );
}

/** The requested ids, and those under which tabs know the same conversations: a compression gives a tab another one. */
function useWithOpenSegments({ tabs }: SessionManagementController, request: SessionDeletionRequest): string[] {
  const [{ ids, profile }] = useState(request);
  const [known, setKnown] = useState(ids);
  const open = useSyncExternalStore(lookOften, () => tabs.openSessionIds(profile).join('\n'));
  useEffect(() => {
    const others = open.split('\n').filter((id) => id !== '' && !ids.includes(id));
    if (others.length === 0) return;
    const asked = [...ids, ...others];
    window.ostrelAPI.getSessionDeletionOwnership(asked, profile).then(
      (rows) => {
        const ownership = deletionOwnership(asked, rows);
        const segments = ids.flatMap((id) => ownership.get(id)?.selectedIds ?? []);
        setKnown((before) => [...new Set([...before, ...segments])]);
      },
      () => {}, // The preview asks the same, and tells the user of its failure.
    );
  }, [ids, profile, open]);
  return known;
}
