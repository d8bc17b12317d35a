/*
 * Lists the open runs in a strip that scrolls, and keeps the selected tab in view. `ChatTabBar`
 * takes the runs from `useChatTabs`, leaves out those closed in the background, and gives each
 * `Tab` its run and its profile's appearance. A `Tab` asks `tabs.decideClose` how its close button
 * should present itself, and sends clicks and the Delete key back to `tabs`. `moveFocus` only
 * moves the focus; the selection changes with a click, or with Enter, which the browser turns into
 * one.
 */
import { type KeyboardEvent, useEffect, useRef } from 'react';
import type { ProfileSummary } from '../../../shared/engine/profiles.ts';
import { useI18n } from '../../i18n/index.ts';
import { IconButton, ProfileAvatar, Spinner } from '../../ui/index.ts';
import { type ChatRun, tabTitle } from '../runs/index.ts';
import { panelId, tabId } from './element-ids.ts';
import type { ChatTabs } from './tabs.ts';
import { useChatTabs } from './use-chat-tabs.ts';
import './tabs.css';

/** How a profile shows itself beside its conversations. */
type ProfileAppearance = Pick<ProfileSummary, 'name' | 'color' | 'avatar'>;

export interface ChatTabBarProps {
  tabs: ChatTabs;
  /** Nothing for a profile that isn't known (yet). */
  getAppearance?: (profile: string) => ProfileAppearance | undefined;
}

/** The open conversations: choose, close, begin another. */
export function ChatTabBar({ tabs, getAppearance }: ChatTabBarProps) {
  const { t } = useI18n();
  const { runs, activeRunId, restoringRunId } = useChatTabs(tabs);
  // Runs closed in the background remain in `runs`, so they have to be left out here.
  const open = runs.filter((run) => !run.activity.backgroundClosed);
  const list = useRef<HTMLDivElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a newly chosen tab may lie outside.
  useEffect(() => {
    // Runs again for each newly active run. An observer reports once as soon as it begins to
    // observe, and this first report is what scrolls to the new tab. With `nearest`, a tab that is
    // fully in view doesn't move.
    const bar = list.current;
    if (!bar) return;
    // Tells its first size too; later ones when the window or the text changes its size.
    const sizes = new ResizeObserver(() =>
      bar.querySelector('[data-selected]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' }),
    );
    sizes.observe(bar);
    // Without this, each change of tab would leave one more observer scrolling the strip.
    return () => sizes.disconnect();
  }, [activeRunId]);

  return (
    <div className="tabbar">
      <div className="chat-tabs" role="tablist" aria-label={t('sessions.openTabs')} ref={list} onKeyDown={moveFocus}>
        {open.map((run) => (
          <Tab
            key={run.runId}
            tabs={tabs}
            run={run}
            appearance={getAppearance?.(run.profile)}
            selected={run.runId === activeRunId}
            restoring={run.runId === restoringRunId}
          />
        ))}
      </div>
      <IconButton icon="plus" label={t('sessions.newConversation')} onClick={tabs.handleNewChat} />
    </div>
  );
}

interface TabProps {
  tabs: ChatTabs;
  run: ChatRun;
  appearance: ProfileAppearance | undefined;
  selected: boolean;
  restoring: boolean;
}

function Tab({ tabs, run, appearance, selected, restoring }: TabProps) {
  const { t } = useI18n();
  // The first text that isn't empty wins: the run's own title, then the one from its first
  // message, then the general words. `||` rather than `??`, because an empty string has to fall
  // through too.
  const title = tabTitle(run.title ?? '') || tabTitle(run.firstMessageTitle ?? '') || t('sessions.newConversation');
  const decision = tabs.decideClose(run);
  // Anything but `direct` marks the close button as disabled with `aria-disabled` alone, so it
  // keeps its focus and its hint, and a click still reaches `tabs.closeTab`.
  const canClose = decision.single === 'direct';
  // The draft is named only if nothing is loading: a run that loads and also has a draft gets
  // `sessions.tabRunning`.
  const hint = canClose
    ? undefined
    : t(decision.discardDraft && !run.loading ? 'sessions.tabDraft' : 'sessions.tabRunning');
  return (
    <div className="row tab" role="presentation" data-selected={selected || undefined}>
      {run.loading || restoring ? (
        <Spinner />
      ) : (
        <ProfileAvatar
          name={appearance?.name ?? run.profile}
          color={appearance?.color}
          avatar={appearance?.avatar}
          size={18}
        />
      )}
      <button
        type="button"
        role="tab"
        id={tabId(run.runId)}
        aria-controls={selected ? panelId(run.runId) : undefined}
        className="hit fill cut"
        dir="auto"
        aria-selected={selected}
        tabIndex={selected ? 0 : -1}
        data-tip={title}
        onClick={() => tabs.handleActivateRun(run.runId)}
        onKeyDown={(event) => {
          // Heard on the tab itself only, not on the close button beside it.
          if (event.key === 'Delete') void tabs.closeTab(run.runId);
        }}
      >
        {title}
      </button>
      <IconButton
        icon="close"
        label={`${t('sessions.closeTab')} · ${title}`}
        hint={hint ?? t('sessions.closeTab')}
        aria-disabled={!canClose}
        tabIndex={selected ? 0 : -1}
        onClick={() => tabs.closeTab(run.runId)}
      />
    </div>
  );
}

/** Arrow keys walk along the tabs; Enter then chooses. */
function moveFocus(event: KeyboardEvent<HTMLElement>) {
  // Looks for tabs only, so a key pressed on a close button finds no place and does nothing.
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')];
  const at = all.indexOf(document.activeElement as HTMLElement);
  const forward = document.documentElement.dir === 'rtl' ? 'ArrowLeft' : 'ArrowRight';
  const next: Record<string, number> = {
    Home: 0,
    End: all.length - 1,
    ArrowLeft: at - 1,
    ArrowRight: at - 1,
    [forward]: at + 1,
  };
  // `%` keeps the sign, and `at` counts negative places from the end: of 3 tabs, -1 is the last,
  // and 3 % 3 = 0 the first.
  const target = at === -1 ? undefined : all.at((next[event.key] ?? Number.NaN) % all.length);
  // A key that isn't in `next` gives NaN, which `at` treats as 0; without the `in` check, any
  // letter would send the focus to the first tab.
  if (!(event.key in next) || !target) return;
  event.preventDefault();
  target.focus();
}
