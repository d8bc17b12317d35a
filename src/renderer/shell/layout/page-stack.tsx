import { memo } from 'react';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import { useI18n } from '../../i18n/index.ts';
import { Boundary, PageFrame } from '../../ui/index.ts';
import type { PageEntry } from './pages.tsx';
import { RemoteNotice } from './remote-notice.tsx';
import type { WorkspaceView } from './workspace.ts';

/**
 * The pages beside the chat, mounted at their first visit and then kept. Another profile or connection makes them anew:
 * what a page holds must never be saved to a place it was not read from.
 */
export function PageStack({ pages, view }: { pages: readonly PageEntry[]; view: WorkspaceView }) {
  const { page: shown, visited, activeProfile: profile, mode, identity } = view;
  return pages
    .filter(({ name }) => visited.includes(name))
    .map((entry) => (
      <StackedPage
        key={JSON.stringify([entry.name, entry.spansProfiles || profile, mode, identity])}
        entry={entry}
        profile={profile}
        mode={mode}
        connection={`${mode} ${identity}`}
        visible={entry.name === shown}
      />
    ));
}

interface StackedPageProps {
  entry: PageEntry;
  profile: string;
  mode: ConnectionMode | undefined;
  connection: string;
  visible: boolean;
}

/** A change of page draws only the one that goes and the one that comes. */
const StackedPage = memo(function StackedPage(props: StackedPageProps) {
  const { entry, profile, mode, connection, visible } = props;
  const { t } = useI18n();
  const { Page, notRemote, remoteHint } = entry;
  return (
    <div className="scroll" hidden={!visible}>
      <Boundary>
        {notRemote && mode === 'remote' ? (
          <PageFrame title={t(notRemote)}>
            <RemoteNotice featureKey={notRemote} hintKey={remoteHint} />
          </PageFrame>
        ) : (
          <Page profile={profile} connection={connection} visible={visible} />
        )}
      </Boundary>
    </div>
  );
});
