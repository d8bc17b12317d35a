/*
 * Builds two pieces of interface that the caller places separately: the toolbar controls, and the
 * panels they open. Both close over the same state here, so a press in one shows or hides
 * something in the other. Whether the file tree is shown and which address was last visited are
 * also written to an object on the page, from which a later mount can start. The rest, an opened
 * file or a folder being picked, lasts only as long as the hook.
 */
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import { useI18n } from '../../i18n/index.ts';
import { IconButton, toast } from '../../ui/index.ts';
import {
  type ContextFolder,
  ContextFolderChip,
  FileViewer,
  latestProjectTreeToolCompletion,
  linkedFile,
  RemoteFolderPicker,
  WorktreePanel,
} from '../folder/index.ts';
import type { DashboardChatTransport, Transcript } from '../transport/index.ts';
import { inspectionRequest, useWebPreview, WebPreviewPanel } from '../web-preview/index.ts';
import type { ChatPage } from './page.ts';

interface PanelsInput {
  profile: string;
  page: ChatPage;
  folder: ContextFolder;
  transport: DashboardChatTransport;
  /** Absent until the connection has been read. */
  mode?: ConnectionMode;
  active: boolean;
  /**
   * Goes to the web preview alone; the other panels go by `active`.
   */
  inSight: boolean;
}

/** What stands beside a conversation, and its controls for the composer's toolbar. */
export function usePanels({ profile, page, folder, transport, mode, active, inSight }: PanelsInput) {
  const { t } = useI18n();
  // A plain object that is changed in place. Writing to it draws nothing, which is why the tree
  // also has a state of its own.
  const kept = page.beside;
  const [treeShown, setTreeShown] = useState(kept.files);
  useEffect(() => {
    kept.files = treeShown;
  }, [kept, treeShown]);
  const [picking, setPicking] = useState(false);
  const [file, setFile] = useState<string>();
  function openFile(link: string): void {
    const path = linkedFile(link, folder.path);
    if (path) setFile(path);
    else toast(t('panels.cannotOpenFile'), { tone: 'bad' });
  }
  const web = useWebPreview({ inSight, kept, openFile });
  const webToggle = useRef<HTMLButtonElement>(null);
  const apply = (path: string) => void folder.applyContextFolderSelection(path, transport);

  async function pickFolder(): Promise<void> {
    page.composer.current?.focus(); // The dialog leads back to where it was opened from.
    // Only a connection known to be local gets the system's dialog. An absent mode is treated like
    // a remote one, here and in the worktree panel.
    if (mode !== 'local') return setPicking(true);
    const path = await window.ostrelAPI.selectFolder();
    // Without a path the folder stays as it was.
    if (path) apply(path);
  }

  const controls = (
    <>
      <ContextFolderChip
        profile={profile}
        contextFolder={folder.path}
        worktreeVisible={treeShown}
        onPickFolder={pickFolder}
        onSelectRecentFolder={apply}
        onClearFolder={() => folder.clear(transport)}
        onToggleWorktree={() => setTreeShown(!treeShown)}
      />
      <IconButton
        ref={webToggle}
        icon="globe"
        label={t(web.shown ? 'panels.web.hide' : 'panels.web.show')}
        aria-pressed={web.shown !== false}
        onClick={web.toggle}
      />
    </>
  );

  // Keys make another folder or file a fresh panel, with nothing left over from the one before.
  // The file viewer and the folder picker vanish while the chat is inactive, but their state
  // stays, so they are back when it is active again.
  const panels = (
    <>
      {treeShown && folder.path !== null && (
        <Worktree
          key={folder.path}
          folderPath={folder.path}
          connectionMode={mode ?? 'remote'}
          active={active}
          transcript={page.transcript}
          onClose={() => {
            setTreeShown(false);
            // The panel's own close button goes away with it, so the focus needs a new place.
            page.composer.current?.focus();
          }}
        />
      )}
      {web.shown && (
        <WebPreviewPanel
          destination={web.destination}
          inSight={inSight}
          takesFocus={web.shown === 'by-button'}
          onVisit={(url) => {
            kept.url = url;
          }}
          onInspectElement={(element) => page.composer.current?.appendText(inspectionRequest(element))}
          onClose={() => {
            web.toggle();
            // The focus returns to the button that toggles the preview. Inside an inert part of
            // the page that button can't take it, so the composer does.
            (webToggle.current?.closest('[inert]') ? page.composer.current : webToggle.current)?.focus();
          }}
        />
      )}
      {file && active && (
        <FileViewer
          key={file}
          filePath={file}
          canOpen={mode === 'local'}
          // A link in this file may have led to another one already.
          onClose={() => setFile((now) => (now === file ? undefined : now))}
        />
      )}
      {picking && active && (
        <RemoteFolderPicker
          initialPath={folder.path}
          onCancel={() => setPicking(false)}
          onSelect={(path) => {
            setPicking(false);
            apply(path);
          }}
        />
      )}
    </>
  );
  return { controls, panels };
}

interface WorktreeProps {
  folderPath: string;
  connectionMode: ConnectionMode;
  active: boolean;
  transcript: Transcript;
  onClose(): void;
}

/** Follows the rows, so that the panel is drawn again only for a call that matters to it. */
function Worktree({ transcript, ...props }: WorktreeProps) {
  // React compares the tokens with `Object.is` on every change of the rows. The token must
  // therefore stay the same value until a call that matters completes, or each streamed word would
  // draw the panel.
  const refreshToken = useSyncExternalStore(transcript.subscribe, () =>
    latestProjectTreeToolCompletion(transcript.rows(), props.connectionMode),
  );
  return <WorktreePanel {...props} refreshToken={refreshToken} />;
}
