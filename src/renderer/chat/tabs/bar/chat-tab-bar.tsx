/*
 * Draws the open runs as tabs, as many as the strip has room for, and leaves the rest to
 * `Overflow`. Runs from `useChatTabs` are filtered and labelled, `useTabLimit` measures the drawn
 * elements, and `visiblePlaces` turns that limit into the places in sight. Each tab is rendered
 * even without room, since its real width is needed for measuring; `inert` keeps such a tab from
 * focus and clicks. Choosing and closing go through `tabs`, whose next state draws the strip anew.
 */
import { type KeyboardEvent, useLayoutEffect, useMemo, useRef } from 'react';
import { useI18n } from '../../../i18n/index.ts';
import { momentFormats } from '../../../moment.ts';
import { IconButton } from '../../../ui/index.ts';
import { markOf } from '../../runs/index.ts';
import { CloseDialog } from '../close-dialog.tsx';
import { panelId, tabId } from '../element-ids.ts';
import { joined, labelRuns, MARK_WORDS } from '../labels.ts';
import type { ChatTabs } from '../tabs.ts';
import { useChatTabs } from '../use-chat-tabs.ts';
import { useBatchMenu } from './batch-menu.tsx';
import { visiblePlaces } from './fit.ts';
import { Overflow } from './overflow-list.tsx';
import { type GetAppearance, RunAvatar } from './run-avatar.tsx';
import { useTabLimit } from './use-tab-limit.ts';
import '../tabs.css';

interface ChatTabBarProps {
  tabs: ChatTabs;
  /** The window shows the chat. On a page, no tab looks current. */
  shown: boolean;
  getAppearance?: GetAppearance;
}

/** The open conversations: choose, close, begin another. Those without room are in a list at the end. */
export function ChatTabBar({ tabs, shown, getAppearance }: ChatTabBarProps) {
  const { t, locale } = useI18n();
  const { runs, activeRunId, restoringRunId } = useChatTabs(tabs);
  // Kept between renders because labelling goes over the whole list; a new language gives new
  // labels and times.
  const open = useMemo(
    () =>
      labelRuns(
        runs.filter((run) => !run.activity.backgroundClosed),
        momentFormats(locale).time,
        t,
      ),
    [runs, locale, t],
  );
  const strip = useRef<HTMLDivElement>(null);
  // -1 when the active run is closed in the background; then simply the first places are shown.
  const active = open.findIndex(({ run }) => run.runId === activeRunId);
  // The ids go in as one string because an effect compares strings by value: an array would be new
  // at each render and would set up the measuring again each time.
  const limit = useTabLimit(strip, open.map(({ run }) => run.runId).join(), active);
  // The active tab takes the last place in sight if it lies further back: of 8 tabs with a limit
  // of 4 and place 6 active, places 0, 1, 2 and 6 are shown, and 4 are hidden.
  const visible = visiblePlaces(open.length, active, limit);
  const hidden = open.length - visible.size;
  const { menu, openers } = useBatchMenu(tabs, open);

  // The list goes with the last tab that had no room, and would take the focus along.
  const hadList = useRef(false);
  // Runs after every render. `hadList` still tells of the render before until its last line, so
  // the order matters. Focus on the body means that the focused element was removed; if the user
  // is in some other field, the focus stays there.
  useLayoutEffect(() => {
    const isLost = hadList.current && hidden === 0 && document.activeElement === document.body;
    if (isLost) document.getElementById(tabId(activeRunId))?.focus({ preventScroll: true });
    hadList.current = hidden > 0;
  });

  return (
    <div className="tabbar" ref={strip}>
      {/* A list of tabs may hold nothing else, so it names its own; the buttons that close them stand beside it. */}
      <span
        role="tablist"
        aria-label={t('sessions.openTabs')}
        aria-owns={open.flatMap(({ run }, place) => (visible.has(place) ? tabId(run.runId) : [])).join(' ')}
      />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only moves the focus between the tabs. */}
      <div className="chat-tabs" onKeyDown={moveFocus}>
        {open.map(({ run, label, time, meta, isDuplicate }, place) => {
          const { runId } = run;
          // One tab and its close button can be reached with the Tab key; the arrows lead to the
          // others. This doesn't depend on `shown`, so the strip stays reachable from a page where
          // no tab is selected.
          const tabStop = place === active ? 0 : -1;
          const selected = shown && place === active;
          const mark = markOf(run);
          const markWord = mark && t(MARK_WORDS[mark]);
          return (
            <div
              key={runId}
              className="row tab"
              role="presentation"
              inert={!visible.has(place)}
              data-selected={selected || undefined}
              {...openers(runId)}
            >
              <RunAvatar run={run} restoring={runId === restoringRunId} getAppearance={getAppearance} />
              <button
                type="button"
                role="tab"
                id={tabId(runId)}
                className="hit fill cut"
                dir="auto"
                aria-label={joined(label, isDuplicate && time, markWord)}
                aria-controls={selected ? panelId(runId) : undefined}
                aria-selected={selected}
                tabIndex={tabStop}
                data-tip={joined(label, meta, markWord)}
                onClick={() => tabs.handleActivateRun(runId)}
              >
                {label}
              </button>
              {isDuplicate && time && <time className="note faint">{time}</time>}
              <IconButton
                icon="close"
                label={joined(t('sessions.closeTab'), label)}
                hint={t('sessions.closeTab')}
                tabIndex={tabStop}
                onClick={() => tabs.closeTab(runId)}
              />
            </div>
          );
        })}
      </div>
      {hidden > 0 && (
        <Overflow
          tabs={tabs}
          runs={open}
          hidden={open.filter((_, place) => !visible.has(place)).map(({ run }) => run)}
          activeRunId={activeRunId}
          shown={shown}
          getAppearance={getAppearance}
        />
      )}
      <IconButton icon="plus" className="new-tab" label={t('sessions.newConversation')} onClick={tabs.handleNewChat} />
      {menu}
      <CloseDialog tabs={tabs} />
    </div>
  );
}

/** Arrow keys walk along the tabs; Enter then chooses. */
function moveFocus(event: KeyboardEvent<HTMLElement>) {
  // Tabs without room are `inert` and can't take the focus, so the arrows must pass over them.
  // With the focus on a close button, `at` is -1 and the key is left alone.
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>('.tab:not([inert]) > [role="tab"]')];
  const at = all.indexOf(document.activeElement as HTMLElement);
  const forward = document.documentElement.dir === 'rtl' ? 'ArrowLeft' : 'ArrowRight';
  // Both arrows first lead back; the computed key comes last and overwrites the one that leads
  // forward in this writing direction.
  const next: Record<string, number> = {
    Home: 0,
    End: all.length - 1,
    ArrowLeft: at - 1,
    ArrowRight: at - 1,
    [forward]: at + 1,
  };
  // Wraps at both ends: with 4 tabs, 3 + 1 gives 4 % 4 = 0, the first, and 0 - 1 gives -1, which
  // `at` reads as the last.
  const target = at === -1 ? undefined : all.at((next[event.key] ?? Number.NaN) % all.length);
  if (!(event.key in next) || !target) return;
  event.preventDefault();
  target.focus();
}
