/*
 * Three tabs that show what the connected box offers and how the reporting of usage stands. Models
 * and tools are read from the snapshot, usage from the box's status. None of them keeps state or
 * changes anything on the box; each turns codes into keys for the words that say looks up.
 */
import type { BoxModelRow } from '../../../shared/boxes/snapshot.ts';
import { Badge, Banner, Facts } from '../../ui/index.ts';
import type { TabProps } from './use-box.ts';
import { ViewLink } from './view-link.tsx';
import { FeatureRow, useWords } from './words.tsx';

export function ModelsTab({ snapshot: { models, features } }: TabProps) {
  const { say } = useWords();
  // The order matters: a model without image support is text only, whatever its limit says. With
  // support, a limit of 4 reads as up to 4 images, while a limit of 0 or none falls to the general
  // text without a number.
  const images = ({ supportsImages, maxImages }: BoxModelRow) =>
    !supportsImages ? say('textOnly') : maxImages ? say('imagesUpTo', { count: maxImages }) : say('images');
  return (
    <div className="stack">
      <ul className="list" aria-label={say('modelList')}>
        {features.models.state !== 'configured' && <FeatureRow label={say('modelFeature')} feature={features.models} />}
        {models.map((model) => (
          <li className="row" key={model.groupKey ?? model.modelName}>
            <div className="fill">
              <div>{model.displayName}</div>
              <div className="note">{`${images(model)} · ${say('readOnly')}`}</div>
              {!model.configured && <div className="note">{say('notAdopted')}</div>}
            </div>
            <Badge tone={model.state === 'ready' ? undefined : 'warn'}>{say(`model.${model.state}`)}</Badge>
          </li>
        ))}
      </ul>
      {models.some((model) => model.providerKey) && <p className="soft">{say('modelSelectionHint')}</p>}
    </div>
  );
}

/**
 * Lists the servers where the snapshot has such a list, even an empty one. Only when the list is
 * absent do the two features, video and knowledge base, take its place.
 */
export function ToolsTab({ box, snapshot: { mcpServers, features } }: TabProps) {
  const { say } = useWords();
  return (
    <div className="stack">
      <ul className="list" aria-label={say('toolList')}>
        {mcpServers
          ? mcpServers.map((row) => (
              <FeatureRow
                key={row.name}
                label={row.displayName}
                feature={row}
                stage={row.stage}
                note={`${say(`toolType.${row.type}`)} · ${say('readOnly')}`}
              />
            ))
          : (['video', 'knowledgeBase'] as const).map((name) => (
              <FeatureRow key={name} label={say(name)} feature={features[name]} />
            ))}
      </ul>
      <ViewLink box={box} target="tools" />
    </div>
  );
}

export function UsageTab({ box }: TabProps) {
  const { say, displayTime } = useWords();
  // The defaults cover a status that leaves these out: a failed report without a reason reads as
  // the reason "failed", and missing ignored codes add no lines.
  const {
    lastReportAt,
    pendingReportDays: days,
    reportStatus,
    reportReason = 'failed',
    reportIgnoredCodes = [],
  } = box.status;
  // Pending days are compared with undefined, so that 0 is still shown as a count. The banners
  // depend on one status each, so at most one appears; the ignored codes are listed under any
  // status.
  return (
    <div className="stack">
      <Facts
        facts={[
          [say('lastReport'), lastReportAt && displayTime(lastReportAt)],
          [say('pendingDays'), days !== undefined && say('days', { count: days })],
          [say('reporting'), reportStatus && say(`report.${reportStatus}`)],
        ]}
      />
      {reportStatus === 'blocked' && <Banner tone="warn">{say('reportBlocked')}</Banner>}
      {reportStatus === 'failed' && <Banner tone="warn">{say(`reason.${reportReason}`)}</Banner>}
      {reportStatus === 'partial' && <Banner>{say('reportPartial')}</Banner>}
      {reportIgnoredCodes.map((code) => (
        <p className="soft" key={code}>
          {say(`ignored.${code}`)}
        </p>
      ))}
    </div>
  );
}
