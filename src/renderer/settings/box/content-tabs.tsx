/*
 * Three tabs that show what the box's snapshot and status say about models, tools and usage
 * reporting. They change nothing on the box: rows are built from the props at each render, and no
 * state is held here. Models get their mark from standingOf, while tools leave that to FeatureRow.
 * Usage reads the status alone and ignores the snapshot.
 */
import type { BoxModelRow } from '../../../shared/boxes/snapshot.ts';
import { Icon, ProfileAvatar } from '../../ui/index.ts';
import { FeatureRow, ManagedRow, type Standing, StatusMark } from './rows.tsx';
import type { TabProps } from './use-box.ts';
import { ViewLink } from './view-link.tsx';
import { useWords } from './words.ts';

/**
 * The order matters: an open question wins over the state, so a ready model that still awaits an
 * answer isn't shown as ok. Ready but not configured also gives "waiting". States other than
 * "ready" and "switching" end as "warn".
 */
function standingOf({ state, configured, question }: BoxModelRow): Standing {
  if (question) return 'waiting';
  if (state === 'ready') return configured ? 'ok' : 'waiting';
  return state === 'switching' ? 'running' : 'warn';
}

export function ModelsTab({ snapshot: { models, excessModels, features } }: TabProps) {
  const { say, failure } = useWords();
  // A model that takes images but has no limit, or a limit of 0, gets the phrase without a number;
  // maxImages 4 gives the phrase with count 4.
  const images = ({ supportsImages, maxImages }: BoxModelRow) =>
    !supportsImages ? say('textOnly') : maxImages ? say('imagesUpTo', { count: maxImages }) : say('images');
  // The feature row appears only while the models feature is not "configured". Under a model, its
  // own code is explained first; without a code, "notAdopted" is said only if the model is neither
  // configured nor waiting for an answer.
  return (
    <div className="stack">
      {features.models.state !== 'configured' && (
        <ul className="list">
          <FeatureRow mark={<Icon name="gear" />} name={say('modelFeature')} feature={features.models} />
        </ul>
      )}
      {models.length > 0 && (
        <ul className="list" aria-label={say('modelList')}>
          {models.map((model) => (
            <ManagedRow
              key={model.groupKey ?? model.modelName}
              mark={<ProfileAvatar name={model.displayName} />}
              name={model.displayName}
              note={`${images(model)} · ${say('readOnly')}`}
              problem={
                model.code
                  ? failure(model.code, 'notAdopted')
                  : !model.configured && !model.question && say('notAdopted')
              }
            >
              <StatusMark standing={standingOf(model)}>
                {say(model.question ? 'stage.awaiting-consent' : `model.${model.state}`)}
              </StatusMark>
            </ManagedRow>
          ))}
        </ul>
      )}
      {excessModels && <p className="soft">{say('excessModels', { count: excessModels })}</p>}
      {models.some((model) => model.providerKey) && <p className="soft">{say('modelSelectionHint')}</p>}
    </div>
  );
}

export function ToolsTab({ box, snapshot: { mcpServers, features } }: TabProps) {
  const { say } = useWords();
  // Without a server list, the two features stand in for it. An empty list is different: ?? keeps
  // it, rows has length 0, and the tab says that nothing is published.
  const rows =
    mcpServers?.map((row) => (
      <FeatureRow
        key={row.name}
        mark={<Icon name={row.type === 'local' ? 'wrench' : 'globe'} />}
        name={row.displayName}
        feature={row}
        note={`${say(`toolType.${row.type}`)} · ${say('readOnly')}`}
      />
    )) ??
    (['video', 'knowledgeBase'] as const).map((name) => (
      <FeatureRow key={name} mark={<Icon name="wrench" />} name={say(name)} feature={features[name]} />
    ));
  return (
    <div className="stack">
      {rows.length > 0 ? (
        <ul className="list" aria-label={say('toolList')}>
          {rows}
        </ul>
      ) : (
        <p className="soft">{say('error.not-published')}</p>
      )}
      <ViewLink box={box} target="tools" />
    </div>
  );
}

export function UsageTab({ box: { status } }: TabProps) {
  const { say, displayTime } = useWords();
  // The default reason is used when a failed report names none.
  const { lastReportAt, pendingReportDays: days, reportStatus, reportReason = 'failed' } = status;
  const figure = (label: string, value: string) => (
    <li className="row still">
      <span className="fill soft">{say(label)}</span>
      <span className="num">{value}</span>
    </li>
  );
  // Zero pending days are still shown, since only undefined hides that line. Any report status
  // other than "sent" gets the warning mark, with a note for "blocked", "failed" and "partial".
  return (
    <ul className="list">
      {lastReportAt && figure('lastReport', displayTime(lastReportAt))}
      {days !== undefined && figure('pendingDays', say('days', { count: days }))}
      {reportStatus && (
        <li className="row still">
          <span className="fill">
            <span className="soft">{say('reporting')}</span>
            {reportStatus === 'blocked' && <span className="note warn">{say('reportBlocked')}</span>}
            {reportStatus === 'failed' && <span className="note warn">{say(`reason.${reportReason}`)}</span>}
            {reportStatus === 'partial' && <span className="note soft">{say('reportPartial')}</span>}
            {status.reportIgnoredCodes?.map((code) => (
              <span className="note soft" key={code}>
                {say(`ignored.${code}`)}
              </span>
            ))}
          </span>
          <StatusMark standing={reportStatus === 'sent' ? 'ok' : 'warn'}>{say(`report.${reportStatus}`)}</StatusMark>
        </li>
      )}
    </ul>
  );
}
