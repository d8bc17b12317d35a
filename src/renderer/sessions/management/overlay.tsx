import { useStore } from '../../store.ts';
import type { SessionManagementController } from './controller.ts';
import { ManagedDeletion } from './managed-deletion.tsx';
import { SessionMenu } from './session-menu.tsx';
import type { Origin } from './types.ts';

/** The menu and the deletion dialog of one list. A dialog must hold its own, or it takes a press in them for one beside it. */
export function SessionOverlay({ management, origin }: { management: SessionManagementController; origin: Origin }) {
  const menu = useStore(management, (view) => view.menu);
  const deleting = useStore(management, (view) => view.deleting);
  return (
    <>
      {menu?.origin === origin && (
        <SessionMenu key={`${menu.id} ${menu.place.x} ${menu.place.y}`} management={management} target={menu} />
      )}
      {deleting?.origin === origin && (
        <ManagedDeletion
          key={deleting.id}
          management={management}
          request={{
            kind: 'single',
            ids: [deleting.id],
            title: deleting.title || deleting.id,
            profile: management.owner.profile,
            folders: deleting.deletionFolders ? new Map([[deleting.id, deleting.deletionFolders]]) : undefined,
          }}
          onScopeChanged={deleting.onDeletionScopeChanged}
          onClose={management.closeDeletion}
        />
      )}
    </>
  );
}
