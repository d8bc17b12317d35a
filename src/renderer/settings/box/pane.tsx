/*
 * Puts together the settings pane for the box: a summary line, withdrawals and questions, the
 * tabs, and a status line with a cancel button. BoxPane handles the states in which there is
 * nothing to work with, and ActivePane gets a box whose status is known. What is shown derives
 * from that status at each render; local state holds just the chosen tab and a withdrawal. The
 * notices hook runs here, above the tabs, because the tab's label needs its result too.
 */
import { useEffect, useRef, useState } from 'react';
import type { BoxStatus, BoxWithdrawal } from '../../../shared/boxes/status.ts';
import { Banner, Button, classes, Empty, KEEPS_FOCUS, Tabs } from '../../ui/index.ts';
import { useSettings } from '../settings-data.ts';
import { ConnectionTab } from './connection-tab.tsx';
import { ModelsTab, ToolsTab, UsageTab } from './content-tabs.tsx';
import { NoticesTab, useNotices } from './notices-tab.tsx';
import { Questions } from './questions.tsx';
import { needsAttention } from './rows.tsx';
import { SkillsTab } from './skills-tab.tsx';
import { BoxUnreadDot } from './unread.tsx';
import { type Box, useBox } from './use-box.ts';
import { useWords } from './words.ts';
import './box.css';

/**
 * This is also the order on screen. "notices" has to stay last, since the effect that focuses it
 * looks for the last tab.
 */
const TABS = ['connection', 'models', 'tools', 'skills', 'usage', 'notices'] as const;
type Tab = (typeof TABS)[number];
/**
 * The tabs that need nothing but the box and a snapshot; the others are rendered by conditions of
 * their own.
 */
const CONTENT = { models: ModelsTab, tools: ToolsTab, usage: UsageTab };
/**
 * With a snapshot present, a failed phase counts against the connection tab only for these codes.
 */
const CONNECTION_CODES = ['box-unreachable', 'box-incompatible', 'address-update-failed', 'manifest-invalid'];

export function BoxPane() {
  const { say } = useWords();
  const box = useBox(useSettings().profile);
  const { status } = box;
  // Until the first status arrives the pane shows nothing, unless that read has failed.
  if (!status) return box.readFailed && <Banner tone="bad">{say('readFailed')}</Banner>;
  if (status.phase === 'disabled')
    return (
      <Empty icon="server" title={say('title')}>
        {say('switchedOff')}
      </Empty>
    );
  // Repeating status here passes on the check above, so ActivePane needn't test for it.
  return <ActivePane box={{ ...box, status }} />;
}

/**
 * Counts the problems for each tab; ActivePane adds them up for the summary. A failure without any
 * snapshot always falls to the connection. A model with both a code and the state "unavailable"
 * counts once. Tools fall back to the two features when there is no server list, and to nothing
 * without a snapshot.
 */
function problemsOf({ status: { phase, code = '', snapshot, reportStatus }, error }: Box): Record<Tab, number> {
  const { features, models = [], mcpServers } = snapshot ?? {};
  return {
    connection: Number(error || (phase === 'failed' && (!snapshot || CONNECTION_CODES.includes(code)))),
    models: models.filter(({ state, code }) => state === 'unavailable' || code).length,
    tools: (mcpServers ?? (features ? [features.video, features.knowledgeBase] : [])).filter(needsAttention).length,
    skills: Number(Boolean(features && needsAttention(features.skills))),
    usage: Number(reportStatus === 'failed' || reportStatus === 'blocked'),
    notices: 0,
  };
}

/** A search leaves the phase as it was, also when it has shown that the box is no longer where it was. */
function connectionOf({ phase, snapshot, discoveredBoxes }: BoxStatus): string {
  if (!snapshot) return 'none';
  if (phase === 'syncing' || phase === 'failed') return phase;
  const found = discoveredBoxes?.find(({ serialNumber }) => serialNumber === snapshot.box.serialNumber);
  const isAway = found?.connectionError || found?.addresses?.includes(snapshot.box.address) === false;
  return isAway ? 'none' : phase === 'idle' ? 'ready' : phase;
}

function ActivePane({ box }: { box: Box }) {
  const { say, failure, displayTime } = useWords();
  const { requested, openSeq } = useSettings();
  const { status } = box;
  const { snapshot, phase, contextId, lastSyncAt } = status;
  const [chosen, choose] = useState<Tab>('connection');
  const pane = useRef<HTMLElement>(null);
  const notices = useNotices(status);
  // Without a snapshot there is the connection tab, and the skills tab if skills are shared.
  const isOpen = (name: Tab) =>
    Boolean(snapshot) || name === 'connection' || (name === 'skills' && Boolean(status.sharedSkills?.length));
  // The choice is kept while its tab is closed, so the user returns to it when the snapshot comes
  // back.
  const tab = isOpen(chosen) ? chosen : 'connection';
  const problems = problemsOf(box);
  const count = Object.values(problems).reduce((one, other) => one + other);
  const Content = tab in CONTENT ? CONTENT[tab as keyof typeof CONTENT] : undefined;

  // Asked for by name, the notices get the focus as soon as there are any to show.
  const noticesAsked = requested === 'notices' && snapshot ? openSeq : undefined;
  // openSeq is the dependency so that a later request, with a new number, moves the focus again.
  // It stays undefined until there is a snapshot, and the effect then runs on its arrival.
  useEffect(() => {
    if (noticesAsked === undefined) return;
    choose('notices');
    pane.current?.querySelector<HTMLElement>('[role="tab"]:last-child')?.focus();
  }, [noticesAsked]);

  // Running work comes before errors, and a read error before the code of the last sync. Syncing
  // without a named step gives "progress.other".
  function statusLine(): string | undefined {
    if (phase === 'syncing' || status.progress) return say(`progress.${status.progress ?? 'other'}`);
    if (box.error || box.readFailed) return say('readFailed');
    return status.code && failure(status.code, 'syncFailed');
  }

  const label = (name: Tab) => (
    <>
      {say(`tabs.${name}`)}
      {name === 'notices' && Boolean(notices.unread?.length) && <BoxUnreadDot />}
      {problems[name] > 0 && (
        <span className="dot warn" role="img" aria-label={say('problems', { count: problems[name] })} />
      )}
    </>
  );
  return (
    <section ref={pane} className={classes('box-pane stack', KEEPS_FOCUS)} aria-label={say('title')}>
      <section className="ends" aria-label={say('summary')}>
        <span className="fill">
          <strong>
            <bdi>{snapshot?.box.siteName ?? say('unnamed')}</bdi>
          </strong>
          <span className="soft">{` · ${say(`phase.${connectionOf(status)}`)}`}</span>
        </span>
        {count > 0 && <span className="note warn">{say('problems', { count })}</span>}
        {lastSyncAt && (
          <span className="note faint num">
            {say('labelled', { label: say('lastSync'), value: displayTime(lastSyncAt) })}
          </span>
        )}
      </section>
      {box.sameProfile && <Withdrawal status={status} />}
      <Questions box={box} />
      <Tabs
        label={say('tabsLabel')}
        value={tab}
        onChange={choose}
        tabs={TABS.map((value) => ({ value, label: label(value), disabled: !isOpen(value) }))}
      >
        {tab === 'connection' && <ConnectionTab box={box} />}
        {tab === 'skills' && <SkillsTab box={box} />}
        {snapshot && Content && <Content box={box} snapshot={snapshot} />}
        {snapshot && tab === 'notices' && <NoticesTab box={box} snapshot={snapshot} {...notices} />}
      </Tabs>
      {!snapshot && <p className="note faint">{say('tabsLater')}</p>}
      <footer className="ends">
        <p className={classes('fill', phase === 'failed' ? 'note warn' : 'note soft')} role="status">
          {statusLine()}
        </p>
        {status.canCancel && contextId && (
          <Button size="small" onClick={() => window.ostrelAPI.cancelIntranetSync(contextId).catch(box.fail)}>
            {say('cancel')}
          </Button>
        )}
      </footer>
    </section>
  );
}

/** The controller hands each one out once. The status is read only while the window can be seen. */
function Withdrawal({ status: { withdrawal, contextId } }: { status: BoxStatus }) {
  const { say } = useWords();
  const [held, hold] = useState<BoxWithdrawal>();
  // The effect depends on the id, not the object, so reading the same withdrawal again in a new
  // status doesn't take it twice.
  const id = withdrawal?.id;
  useEffect(() => {
    if (!id || !contextId) return;
    // The answer is kept in state, so the banner stays when a later status no longer carries the
    // withdrawal.
    window.ostrelAPI.intranetPresentation('take-withdrawal', contextId, id).then(
      (reply) => reply.withdrawal && hold(reply.withdrawal),
      () => {}, // It waits for the next opening.
    );
  }, [id, contextId]);
  // A withdrawal belongs to its box: once another context is connected, the banner is hidden even
  // if nobody dismissed it.
  if (!held || held.contextId !== contextId) return null;
  const items = held.items.map(({ kind, name }) => say(`withdrawnItem.${kind}`, { name })).join(say('separator'));
  return (
    <Banner
      actions={
        <Button size="small" onClick={() => hold(undefined)}>
          {say('gotIt')}
        </Button>
      }
    >
      {say('withdrawn', { items })}
    </Banner>
  );
}
