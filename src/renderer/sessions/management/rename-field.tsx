import { type ReactNode, useEffect, useRef } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Input } from '../../ui/index.ts';
import type { SessionManagementController } from './controller.ts';

/** Stands in a row in place of its title. Enter and leaving it save; Escape doesn't. */
export function RenameField({
  management,
  children,
}: {
  management: SessionManagementController;
  children?: ReactNode;
}) {
  const { t } = useI18n();
  const { rename, busy } = useStore(management);
  const field = useRef<HTMLInputElement>(null);

  useEffect(() => {
    field.current?.focus();
    field.current?.select();
  }, []);

  return (
    <span className="rename fill">
      <Input
        ref={field}
        dir="auto"
        aria-label={t('navigation.sessionMenu.rename')}
        aria-invalid={rename?.error ? true : undefined}
        data-takes-escape=""
        value={rename?.value ?? ''}
        // A disabled field would lose the focus, and a failed rename is corrected in it.
        readOnly={busy}
        onChange={(event) => management.setRenameValue(event.target.value)}
        onBlur={management.confirmRename}
        onContextMenu={(event) => event.stopPropagation()}
        onKeyDown={(event) => {
          if (event.key !== 'Tab') event.stopPropagation();
          if (event.nativeEvent.isComposing) return;
          if (event.key === 'Escape') management.cancelRename();
          if (event.key !== 'Enter') return;
          event.preventDefault(); // The row gets the focus back, and must not take this key for a press.
          void management.confirmRename();
        }}
      />
      {rename?.error && (
        <span className="note bad" role="alert">
          {rename.error}
        </span>
      )}
      {children}
    </span>
  );
}
