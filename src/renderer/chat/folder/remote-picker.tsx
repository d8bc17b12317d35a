import { useEffect, useState } from 'react';
import { type DirectoryEntry, sortEntries } from '../../../shared/project-files.ts';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Button, Field, FormDialog, IconButton, InputGroup, Skeleton, Tree } from '../../ui/index.ts';
import { childPath, isAbsolutePath, parentPath } from './paths.ts';

interface RemoteFolderPickerProps {
  initialPath: string | null;
  onCancel(): void;
  onSelect(path: string): void;
}

const NOTHING_OPEN: ReadonlySet<string> = new Set();

/** Chooses a folder on the engine's machine; open while it is mounted. Where nothing can be listed, the path is typed. */
export function RemoteFolderPicker({ initialPath, onCancel, onSelect }: RemoteFolderPickerProps) {
  const { t, locale } = useI18n();
  const [place, setPlace] = useState({ path: initialPath ?? '/' });
  const [typed, setTyped] = useState(place.path);
  const [wrong, setWrong] = useState(false);
  const [listed, setListed] = useState<{ of: object; folders: DirectoryEntry[] | null }>();
  const folders = listed?.of === place ? listed.folders : undefined;

  useEffect(() => {
    let current = true;
    const show = (entries: DirectoryEntry[] | null) => {
      const found =
        entries &&
        sortEntries(
          entries.filter((entry) => entry.isDirectory),
          locale,
        );
      if (current) setListed({ of: place, folders: found });
    };
    window.ostrelAPI.readDirectory(place.path).then(show, () => show(null));
    return () => {
      current = false;
    };
  }, [place, locale]);

  function go(path: string): void {
    setPlace({ path });
    setTyped(path);
    setWrong(false);
  }

  function withTyped(use: (path: string) => void): void {
    if (isAbsolutePath(typed.trim())) use(typed.trim());
    else setWrong(true);
  }

  const title = t('chat.folderPicker.title');
  return (
    <FormDialog
      open
      title={title}
      submitLabel={t('chat.folderPicker.select')}
      onClose={onCancel}
      onSubmit={() => withTyped(onSelect)}
    >
      <Field label={t('panels.folderPath')} error={wrong ? t('panels.pathNotAbsolute') : undefined}>
        <InputGroup
          className="code"
          spellCheck={false}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
          end={
            <>
              <IconButton
                icon="send"
                label={t('chat.folderPicker.parent')}
                onClick={() => go(parentPath(place.path))}
              />
              <Button kind="quiet" size="small" onClick={() => withTyped(go)}>
                {t('chat.folderPicker.open')}
              </Button>
            </>
          }
        />
      </Field>
      {folders === null ? (
        <Banner>{t('chat.folderPicker.unavailable')}</Banner>
      ) : (
        <div className="far-folders">
          {folders === undefined && <Skeleton />}
          {folders?.length === 0 && <p className="soft">{t('chat.folderPicker.empty')}</p>}
          {folders && folders.length > 0 && (
            <Tree
              label={title}
              nodes={folders.map(({ name }) => ({ id: childPath(place.path, name), label: name, icon: 'folder' }))}
              expanded={NOTHING_OPEN}
              onToggle={() => {}}
              onOpen={({ id }) => go(id)}
            />
          )}
        </div>
      )}
    </FormDialog>
  );
}
