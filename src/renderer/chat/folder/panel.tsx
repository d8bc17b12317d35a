/*
 * Shows a chat's folder as a tree in a side panel and lets the user open, reveal or copy what is
 * in it. One listing, made at mount, holds the entries and the open folders; effects tell it when
 * to read, and its state is turned into tree nodes at each change. A panel that becomes active
 * reads at once, while a new refresh token or a watch event goes through the listing's delayed
 * refresh. Failed readings and refused actions are kept apart, so that one banner doesn't wipe out
 * the other.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import {
  Banner,
  Icon,
  IconButton,
  MenuAt,
  MenuItem,
  type MenuPlace,
  menuPlace,
  SidePanel,
  Tree,
  type TreeNode,
} from '../../ui/index.ts';
import { usePanelWidth } from '../panel-width.ts';
import { fileIcon } from './file-kinds.ts';
import { FileViewer } from './file-viewer.tsx';
import { createListing, type Listing } from './listing.ts';
import { childPath, displayName } from './paths.ts';

const MIN_PANEL_WIDTH = 220;
const WIDTH_STORAGE_KEY = 'ostrel:worktreePanelWidth';
/**
 * Looked up by platform; any platform without an entry gets the plain 'showInFolder' text.
 */
const REVEAL_LABELS: Record<string, string> = { win32: 'showInExplorer', darwin: 'showInFinder' };

interface WorktreePanelProps {
  /** For another folder, mount another panel. */
  folderPath: string;
  /** Any change of it asks for a new reading. */
  refreshToken: string | null;
  connectionMode: ConnectionMode;
  /** Its chat is the chosen one. The window has one watch, which is that chat's. */
  active: boolean;
  onClose(): void;
}

/** The chat's folder as a tree, kept current. */
export function WorktreePanel({ folderPath, refreshToken, connectionMode, active, onClose }: WorktreePanelProps) {
  const { t } = useI18n();
  const api = window.ostrelAPI;
  const width = usePanelWidth(WIDTH_STORAGE_KEY, MIN_PANEL_WIDTH, 264);
  // The initializer runs at mount only, so the listing keeps its first root even if `folderPath`
  // changes later.
  const [listing] = useState(() => createListing(folderPath));
  const { entries, expanded, isLoading, failed } = useStore(listing.store);
  const [selectedFile, setSelectedFile] = useState<string>();
  const [menu, setMenu] = useState<{ path: string; place: MenuPlace }>();
  const [refusal, setRefusal] = useState<string>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: another connection lists other files.
  useEffect(() => {
    if (!active) return;
    void listing.refresh(); // Nothing was heard while it was hidden.
    // Stopping forgets the readings under way, so answers from the former connection can't land in
    // the tree. It runs before the refresh of the next round.
    return listing.stop;
  }, [listing, active, connectionMode]);

  // Starts out equal to the token, so mounting doesn't schedule a second reading beside the one
  // above. The token is noted even while the panel is inactive, since becoming active reads
  // everything anyway.
  const lastToken = useRef(refreshToken);
  useEffect(() => {
    if (refreshToken !== lastToken.current && active) listing.scheduleRefresh();
    lastToken.current = refreshToken;
  }, [listing, refreshToken, active]);

  // Without a watch the button still refreshes, so its failures are let pass.
  const watches = active && connectionMode === 'local';
  // Kept apart from the effect that sets the watch: opening a folder changes what is watched, but
  // must not drop the listener or end the watch in between.
  useEffect(() => {
    if (!watches) return;
    const off = api.onDirectoryChanged(listing.scheduleRefresh);
    return () => {
      off();
      api.unwatchDirectory().catch(() => {});
    };
  }, [listing, watches]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a folder that was removed and made anew needs a new watch.
  useEffect(() => {
    // Called again whenever a folder is opened or closed or a listing changes. The listing keeps
    // the same `entries` map when a reading finds the same names and kinds, so a change inside a
    // file doesn't set the watch anew.
    if (watches) api.watchDirectory(folderPath, [...expanded]).catch(() => {});
  }, [watches, folderPath, expanded, entries]);

  // Takes a request that is already running. An answer of false and a rejection count alike, and
  // the former refusal is cleared first, so a banner belongs to the latest action.
  async function ask(request: Promise<boolean>, refused: string): Promise<void> {
    setRefusal(undefined);
    if (!(await request.catch(() => false))) setRefusal(refused);
  }

  const nodes = useMemo(() => nodesOf(folderPath, entries, t), [folderPath, entries, t]);
  // An empty array counts as listed, so an empty folder says so, while one without a good listing
  // says that it is loading.
  const listed = Boolean(entries.get(folderPath));
  const header = (
    <>
      <Icon name="folder" />
      <bdi className="fill cut" data-tip={folderPath}>
        {displayName(folderPath)}
      </bdi>
      <IconButton
        icon="refresh"
        className="turns-while-busy"
        label={t('chat.worktree.refresh')}
        aria-busy={isLoading}
        onClick={listing.refresh}
      />
      <IconButton
        icon="terminal"
        label={t('chat.worktree.openTerminal')}
        onClick={() => ask(api.openTerminal(folderPath), 'openTerminalFailed')}
      />
      <IconButton icon="close" label={t('common.close')} onClick={onClose} />
    </>
  );
  // After a failed refresh the last good tree stays visible under the banner. The text in its
  // place is for a tree without nodes, and is left out on failure because the banner already
  // tells.
  return (
    <SidePanel {...width} label={t('panels.files')} className="worktree" header={header}>
      <p className="note faint whereabouts">
        {t(`panels.place.${connectionMode}`)}
        <span className="cut" data-tip={folderPath}>
          <bdi className="code">{folderPath}</bdi>
        </span>
      </p>
      {refusal && <Banner tone="bad">{t(`chat.worktree.${refusal}`)}</Banner>}
      {failed && <Banner tone="bad">{t('chat.worktree.errorLoading')}</Banner>}
      {nodes.length > 0 ? (
        <Tree
          label={displayName(folderPath)}
          nodes={nodes}
          expanded={expanded}
          current={selectedFile}
          onToggle={({ id }, open) => listing.setExpanded(id, open)}
          onOpen={({ id }) => setSelectedFile(id)}
          onContextMenu={({ id }, event) => {
            event.preventDefault();
            setMenu({ path: id, place: menuPlace(event) });
          }}
        />
      ) : (
        !failed && (
          <p className="soft" role="status">
            {listed ? t('chat.worktree.empty') : `${t('chat.worktree.loading')}...`}
          </p>
        )
      )}
      {menu && (
        <MenuAt key={menu.path} place={menu.place} label={displayName(menu.path)} onClose={() => setMenu(undefined)}>
          <MenuItem icon="folder" onSelect={() => ask(api.showFileInFolder(menu.path), 'showInFolderUnavailable')}>
            {t(`chat.worktree.${REVEAL_LABELS[window.shellInfo?.process.platform ?? ''] ?? 'showInFolder'}`)}
          </MenuItem>
          <MenuItem icon="copy" onSelect={() => void api.copyToClipboard(menu.path)}>
            {t('chat.worktree.copyPath')}
          </MenuItem>
        </MenuAt>
      )}
      {selectedFile && active && (
        <FileViewer
          key={selectedFile}
          filePath={selectedFile}
          canOpen={connectionMode === 'local'}
          onClose={() => setSelectedFile(undefined)}
        />
      )}
    </SidePanel>
  );
}

/**
 * Goes down into each folder, open or not, and ends where nothing has been read. A folder that was
 * closed keeps its former listing, which shows at once when it is opened again.
 */
function nodesOf(folder: string, entries: Listing['entries'], t: (key: string) => string): TreeNode[] {
  return (entries.get(folder) ?? []).map(({ name, isDirectory }) => {
    const id = childPath(folder, name);
    if (!isDirectory) return { id, label: name, icon: fileIcon(name) };
    const inside = entries.get(id);
    // Undefined was never read, null could not be read, and an empty array has nothing in it. So a
    // folder just opened for the first time shows 'loading' until its own answer arrives.
    const state = inside === undefined ? 'loading' : inside === null ? 'errorLoading' : 'emptyFolder';
    return {
      id,
      label: name,
      children: nodesOf(id, entries, t),
      note: inside?.length ? undefined : t(`chat.worktree.${state}`),
    };
  });
}
