/*
 * Draws the scenarios and the panes beside them under one row of tabs. The workspace's store says
 * which page and tab are shown; a chosen tab goes back to the workspace, and the changed view
 * draws this anew. The scenario session stays mounted on each tab, and may also be visible over
 * the chat while this page is hidden. Each other pane decides from the same view whether it
 * exists, and its key holds profile, mode and identity, so a change of one of them discards what
 * it held.
 */
import { useState } from 'react';
import { WorkScenariosSession } from '../../chat/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Boundary, Tabs } from '../../ui/index.ts';
import { EXTENSION_PANES, type ExtensionPane } from './extension-panes.ts';
import { connectionLabel, profileLabel } from './labels.ts';
import { RemoteNotice } from './remote-notice.tsx';
import { SCENARIO_TABS } from './scenario-tabs.ts';
import { SCENARIOS_PAGE, type Workspace, type WorkspaceView } from './workspace.ts';

/** Scenarios, skills, bundles and MCP servers. It stands outside the page stack, so that edited scenarios outlive a profile. */
export function ScenariosPage({ workspace }: { workspace: Workspace }) {
  const { t } = useI18n();
  const view = useStore(workspace);
  const { scenarioTab: tab, activeProfile, mode, identity } = view;
  const shown = view.page === SCENARIOS_PAGE;
  const asked = view.scenarioRequest;
  // Title and labels are made at each drawing, so they follow the language and the list of
  // profiles. An empty title also becomes that of a new chat.
  const request = asked && {
    ...asked,
    title: asked.title || t('navigation.newChat'),
    profileLabel: profileLabel(view.profiles, asked.binding.target.profile),
    connectionLabel: connectionLabel(asked.config),
  };
  const title = t('navigation.workScenarios');
  return (
    <div className="scroll" hidden={!shown}>
      <div className="sheet">
        <header>
          <h1>{title}</h1>
        </header>
        <Tabs
          label={title}
          value={tab}
          onChange={(next) => (next === 'scenarios' ? workspace.showScenarios() : workspace.openExtension(next))}
          tabs={SCENARIO_TABS.map((value) => ({ value, label: t(`navigation.scenarioTabs.${value}`) }))}
        >
          {(tab === 'scenarios' || tab === 'extensions') && (
            <p className="soft">{t(`navigation.scenarioSources.${tab}`)}</p>
          )}
          <Boundary>
            <WorkScenariosSession
              visible={shown ? tab === 'scenarios' : view.page === 'chat' && view.homeScenarioOpen === true}
              request={request ?? null}
              onPrepared={workspace.tabs.handleDraftPrepared}
              onClose={workspace.closeHomeScenario}
              onReturnToChat={() => workspace.goTo('chat')}
            />
          </Boundary>
          {EXTENSION_PANES.map((entry) => (
            <Extension key={JSON.stringify([entry.tabs, activeProfile, mode, identity])} entry={entry} view={view} />
          ))}
        </Tabs>
      </div>
    </div>
  );
}

function Extension({ entry: { tabs, Pane, kept, notRemote }, view }: { entry: ExtensionPane; view: WorkspaceView }) {
  const { activeProfile: profile, mode } = view;
  // Undefined while the tab belongs to another pane or to the scenarios.
  const chosen = tabs.find((tab) => tab === view.scenarioTab);
  const visible = view.page === SCENARIOS_PAGE && chosen !== undefined;
  const [visited, setVisited] = useState(visible);
  // Set while drawing, so that React draws again at once; the check of `visited` keeps this from
  // repeating.
  if (visible && !visited) setVisited(true);
  // On "mcps", a visited Discover stays mounted but hidden, and an unvisited one isn't made;
  // McpPane goes as soon as its tab or the page is left.
  if (!visible && !(kept && visited)) return null;
  return (
    <div className="stack" hidden={!chosen}>
      <Boundary>
        {notRemote && mode === 'remote' ? (
          <RemoteNotice featureKey={notRemote} />
        ) : (
          <Pane
            profile={profile}
            profileLabel={profileLabel(view.profiles, profile)}
            mode={mode}
            activeTab={chosen ?? tabs[0]}
            visible={visible}
            managedSkillEntry={view.managedSkillEntry}
          />
        )}
      </Boundary>
    </div>
  );
}
