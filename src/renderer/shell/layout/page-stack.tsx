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
  const { t } = useI18n();
  const { page: shown, visited, activeProfile: profile, mode, identity } = view;
  return pages
    .filter(({ name }) => visited.includes(name))
    .map(({ name, Page, spansProfiles, notRemote, remoteHint }) => (
      <div
        key={JSON.stringify([name, spansProfiles || profile, mode, identity])}
        className="scroll"
        hidden={name !== shown}
      >
        <Boundary>
          {notRemote && mode === 'remote' ? (
            <PageFrame title={t(notRemote)}>
              <RemoteNotice featureKey={notRemote} hintKey={remoteHint} />
            </PageFrame>
          ) : (
            <Page profile={profile} visible={name === shown} />
          )}
        </Boundary>
      </div>
    ));
}
