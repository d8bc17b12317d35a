/*
 * Takes a skill from a drop or from one of two pickers and hands `onPath` the promise of its path
 * without awaiting it. Waiting, an empty path and a failure are thus the caller's to handle.
 */
import { useI18n } from '../../i18n/index.ts';
import { Button, DropZone, Spinner } from '../../ui/index.ts';

interface ImportPanelProps {
  disabled: boolean;
  importing: boolean;
  error?: string;
  /** Gets the path as it is being chosen; an empty one means none. */
  onPath(path: Promise<string>): void;
}

export function ImportPanel({ disabled, importing, error, onPath }: ImportPanelProps) {
  const { t } = useI18n();
  // `aria-disabled` doesn't stop clicks, so the handler has to check `disabled` itself.
  const picker = (kind: 'directory' | 'file', label: string) => (
    <Button
      size="small"
      aria-disabled={disabled} // not `disabled`, which would take the focus away
      onClick={() => disabled || onPath(window.ostrelAPI.pickLocalSkill(kind))}
    >
      {label}
    </Button>
  );
  // Of several dropped files only the first is taken, and a drop without files does nothing.
  return (
    <DropZone
      disabled={disabled}
      error={error}
      onDrop={([file]) => file && onPath(window.ostrelAPI.getPathForFile(file))}
      actions={
        <>
          {picker('directory', t('skills.pickDirectory'))}
          {picker('file', t('skills.pickFile'))}
        </>
      }
    >
      {importing ? (
        <span className="ends" role="status">
          <Spinner />
          {t('skills.installing')}
        </span>
      ) : (
        t('skills.importHint')
      )}
    </DropZone>
  );
}
