/*
 * Shows how many tabs have no room, with the most urgent mark among them, and opens a searchable
 * list of all open runs. `Overflow` looks only at the hidden runs for its button and passes
 * everything else on to `OpenTabs`, which filters, chooses and closes. Choosing a run or a batch
 * mode calls `onDone`, which closes the popover; closing a single tab leaves it open, so that
 * several can go one after another.
 */
import { type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from 'react';
import { useI18n } from '../../../i18n/index.ts';
import { Button, Icon, IconButton, Popover, SearchInput } from '../../../ui/index.ts';
import { type ChatRun, markOf, mostUrgent } from '../../runs/index.ts';
import { joined, type LabelledRun, MARK_WORDS, runStatus } from '../labels.ts';
import { MarkSign } from '../mark.tsx';
import type { ChatTabs } from '../tabs.ts';
import { useBatchMenu } from './batch-menu.tsx';
import { type GetAppearance, RunAvatar } from './run-avatar.tsx';

interface OverflowProps {
  tabs: ChatTabs;
  /** All open ones, also those that have a tab in sight. */
  runs: readonly LabelledRun[];
  activeRunId: string;
  /** The window shows the chat. */
  shown: boolean;
  getAppearance?: GetAppearance;
}

/** The button that stands for the tabs without room, and the list of all behind it. */
export function Overflow({ hidden, ...props }: OverflowProps & { hidden: readonly ChatRun[] }) {
  const { t } = useI18n();
  const [open, setOpen] = useState(false);
  // Only the hidden runs count here, as the marks of the others can be seen on their tabs. A
  // running one gets no sign on the button, but its word still stands in the name.
  const mark = mostUrgent(hidden.map(markOf));
  const name = joined(t('sessions.openTabs'), mark && t(MARK_WORDS[mark]));
  return (
    <Popover
      label={t('sessions.openTabs')}
      open={open}
      onOpenChange={setOpen}
      align="end"
      className="open-tabs"
      trigger={
        <Button kind="quiet" size="small" className="num" aria-label={name} data-tip={name}>
          {mark && mark !== 'running' && <MarkSign mark={mark} />}
          <bdi>+{hidden.length}</bdi>
          <Icon name="down" />
        </Button>
      }
    >
      <OpenTabs {...props} onDone={() => setOpen(false)} />
    </Popover>
  );
}

function OpenTabs({ tabs, runs, activeRunId, shown, getAppearance, onDone }: OverflowProps & { onDone(): void }) {
  const { t } = useI18n();
  const [search, setSearch] = useState('');
  const field = useRef<HTMLInputElement>(null);
  // Gets all `runs`, not those found, so a search that filters out the anchor's row doesn't take
  // the menu away.
  const { menu, openers, openAt } = useBatchMenu(tabs, runs, onDone);
  useEffect(() => field.current?.focus(), []);

  // An empty or blank search becomes '', which every text includes, so the whole list is found.
  const wanted = search.trim().toLocaleLowerCase();
  const found = runs.filter(({ label, meta }) => `${label} ${meta}`.toLocaleLowerCase().includes(wanted));

  function select(runId: string) {
    // Closes the list before the run is activated, without waiting for the activation to end.
    onDone();
    void tabs.handleActivateRun(runId);
  }

  function openBatchMenu({ currentTarget: opener }: MouseEvent<HTMLElement>) {
    const { left, right, bottom } = opener.getBoundingClientRect();
    // The button belongs to no row, so the active run is the anchor. The menu starts at the edge
    // where reading begins: the left one, or the right one in right-to-left text.
    openAt(activeRunId, { x: opener.matches(':dir(rtl)') ? right : left, y: bottom, opener });
  }

  /** The arrows lead from the search through the rows; Enter in the search takes the first one. */
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    // In the order of the document, so the search field is 0 and the rows follow. Close buttons
    // aren't among the stops: a key pressed there gives -1 and keeps its usual effect.
    const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input, .hit')];
    const at = stops.indexOf(event.target as HTMLElement);
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    // While an input method composes a word, Enter and the arrows belong to it; without this
    // check, confirming the word would already choose a run.
    if (at === -1 || event.nativeEvent.isComposing) return;
    // There is no wrapping. Up from the search asks for `stops[-1]`, which is undefined, so the
    // focus stays where it is.
    if (step) stops[at + step]?.focus();
    else if (at === 0 && event.key === 'Enter' && found[0]) select(found[0].run.runId);
    else return;
    // Reached only by keys used above, also at the ends, so that an arrow there neither scrolls
    // the list nor moves the caret. Enter on a row has returned before and presses its button as
    // usual.
    event.preventDefault();
  }

  return (
    <>
      <header>
        <strong>{t('sessions.openTabs')}</strong>
        <span className="fill note faint">{t('sessions.openTabsCount', { count: runs.length })}</span>
        <Button kind="quiet" size="small" aria-haspopup="menu" aria-expanded={Boolean(menu)} onClick={openBatchMenu}>
          {t('sessions.batchCloseTabs')}
        </Button>
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only hears the keys of its controls. */}
      <div className="finder" onKeyDown={onKeyDown}>
        <SearchInput ref={field} label={t('sessions.searchOpenTabs')} value={search} onChange={setSearch} />
        <ul>
          {found.map(({ run, label, meta }) => (
            <li
              key={run.runId}
              className="row"
              aria-current={(shown && run.runId === activeRunId) || undefined}
              {...openers(run.runId)}
            >
              <RunAvatar run={run} getAppearance={getAppearance} />
              <button
                type="button"
                className="hit fill"
                data-tip={joined(label, meta)}
                onClick={() => select(run.runId)}
              >
                <div className="cut" dir="auto">
                  {label}
                </div>
                <div className="cut note faint">
                  {joined(
                    meta,
                    shown && run.runId === activeRunId && t('sessions.tabCurrent'),
                    runStatus(run, tabs.decideClose(run), t),
                  )}
                </div>
              </button>
              <IconButton
                icon="close"
                className="on-hover"
                label={joined(t('sessions.closeTab'), label, meta)}
                hint={t('sessions.closeTab')}
                onClick={() => tabs.closeTab(run.runId)}
              />
            </li>
          ))}
          {found.length === 0 && <li className="row still soft">{t('sessions.noResults')}</li>}
        </ul>
      </div>
      {menu}
    </>
  );
}
