/*
 * Lets the user pick a folder on the engine's machine, by clicking through its folders or by
 * typing a path. Each place to look at is a new object, and setting one starts a reading whose
 * answer is kept together with that object. The typed text is separate and moves the list only
 * when it is opened or submitted. Submitting looks for the folder once more before handing the
 * path to the caller.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Button, Field, FormDialog, IconButton, InputGroup, Skeleton, Tree } from '../../ui/index.ts';
import { type FoundFolder, nearestFolder } from './nearest-folder.ts';
import { childPath, isAbsolutePath, parentPath, tidyPath } from './paths.ts';

interface RemoteFolderPickerProps {
  initialPath: string | null;
  onCancel(): void;
  onSelect(path: string): void;
}

const NOTHING_OPEN: ReadonlySet<string> = new Set();

/** Where the engine's user has their files: its own folder lies there, too. Only an SSH host tells. */
async function homeThere(): Promise<string> {
  // A failed or empty answer leads to the root. Otherwise '/home/user/.engine' gives '/home/user'.
  const engineHome = await window.ostrelAPI.getOstrelHome('default').catch(() => '');
  return engineHome ? parentPath(engineHome) : '/';
}

/** Chooses a folder on the engine's machine; open while it is mounted. Where nothing can be listed, the path is typed. */
export function RemoteFolderPicker({ initialPath, onCancel, onSelect }: RemoteFolderPickerProps) {
  const { t } = useI18n();
  // An object rather than a string, so that a new starting place selects the field's text again
  // even if its path is the same.
  const [first, setFirst] = useState({ path: initialPath ?? '/' });
  const [place, setPlace] = useState(first);
  const [typed, setTyped] = useState(place.path);
  const field = useRef<HTMLInputElement>(null);
  const [wrong, setWrong] = useState(false);
  const [opened, setOpened] = useState<{ of: object; found: FoundFolder | null }>();
  // Compared by identity: an answer for an earlier place counts as none, so the skeleton shows
  // instead of the wrong folders. Undefined means still waiting, null that nothing could be
  // listed.
  const found = opened?.of === place ? opened.found : undefined;
  // With '/srv/old' gone, the reading may come back with '/srv': the folders shown are then those
  // of '/srv', and the differing path marks the wanted one as missing.
  const isMissing = found && found.path !== place.path;

  const beginAtHome = useEffectEvent(async (isOpen: () => boolean) => {
    const home = { path: await homeThere() };
    // The answer may come late. If the dialog has closed or the field no longer shows the first
    // path, the user has moved on and must not be pulled back.
    if (!isOpen() || field.current?.value !== first.path) return;
    setFirst(home);
    setPlace(home);
    setTyped(home.path);
  });
  useEffect(() => {
    let isOpen = true;
    if (initialPath === null) void beginAtHome(() => isOpen);
    return () => {
      isOpen = false;
    };
  }, [initialPath]);
  // A pasted path takes the place of the one that stands there, instead of standing behind it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another first path is selected anew.
  useLayoutEffect(() => field.current?.select(), [first]);

  useEffect(() => {
    let current = true;
    // Only the newest place may store its answer; a slow one that was left behind is dropped.
    void nearestFolder(place.path).then((found) => current && setOpened({ of: place, found }));
    return () => {
      current = false;
    };
  }, [place]);

  function go(path: string): void {
    // A new object even for the same path, so opening it again also reads it again.
    setPlace({ path });
    setTyped(path);
    setWrong(false);
  }

  function withTyped(use: (path: string) => unknown): unknown {
    // The tidied path is written back to the field, so '/srv//data/' becomes '/srv/data' there
    // too. A relative path never reaches `use`.
    const path = tidyPath(typed.trim());
    setTyped(path);
    return isAbsolutePath(path) ? use(path) : setWrong(true);
  }

  async function select(path: string): Promise<void> {
    const found = await nearestFolder(path);
    // Null means that no folder can be listed, so the typed path is accepted as it is.
    if (!found || found.path === path) return onSelect(path);
    const missing = { path };
    setPlace(missing);
    // Stored with its place in the same step, so the error and the nearest folder appear without
    // waiting for the reading that the new place starts.
    setOpened({ of: missing, found });
  }

  function type(text: string): void {
    setTyped(text);
    // Typing can clear the error but not raise it, so a half-written path isn't faulted before it
    // is used.
    if (isAbsolutePath(text.trim())) setWrong(false);
  }

  const title = t('chat.folderPicker.title');
  // The missing-folder error holds only while the field still names the place looked for. From a
  // missing place, the parent button goes to the folder that was found, as the direct parent may
  // not open either.
  return (
    <FormDialog
      open
      title={title}
      submitLabel={t('chat.folderPicker.select')}
      onClose={onCancel}
      onSubmit={() => withTyped(select)}
    >
      <Field
        label={t('panels.folderPath')}
        error={
          (wrong && t('panels.pathNotAbsolute')) ||
          (isMissing && typed.trim() === place.path && t('panels.folderMissing'))
        }
      >
        <InputGroup
          ref={field}
          className="code"
          spellCheck={false}
          value={typed}
          onChange={(event) => type(event.target.value)}
          end={
            <>
              <IconButton
                icon="send"
                label={t('chat.folderPicker.parent')}
                onClick={() => go(isMissing ? found.path : parentPath(place.path))}
              />
              <Button kind="quiet" size="small" onClick={() => withTyped(go)}>
                {t('chat.folderPicker.open')}
              </Button>
            </>
          }
        />
      </Field>
      {found === null ? (
        <Banner>{t('chat.folderPicker.unavailable')}</Banner>
      ) : (
        <div className="far-folders">
          {found === undefined && <Skeleton />}
          {found?.folders.length === 0 && <p className="soft">{t('chat.folderPicker.empty')}</p>}
          {found && found.folders.length > 0 && (
            <Tree
              label={title}
              nodes={found.folders.map(({ name }) => ({
                id: childPath(found.path, name),
                label: name,
                icon: 'folder',
              }))}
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
