import type { ReactNode } from 'react';
import type { BoxFeature } from '../../../shared/boxes/snapshot.ts';
import { Badge, Icon, Spinner } from '../../ui/index.ts';
import { useWords } from './words.ts';

export const needsAttention = ({ state, code }: BoxFeature) =>
  code !== 'not-published' && ['unavailable', 'conflict', 'partial', 'retained'].includes(state);

export type Standing = 'ok' | 'running' | 'waiting' | 'warn' | 'plain';

/** How a thing stands, at the end of its row. Only what needs the user is a badge. */
export function StatusMark({ standing, children }: { standing: Standing; children: ReactNode }) {
  if (standing === 'ok') return <span className="note ok">{children}</span>;
  if (standing === 'warn')
    return (
      <Badge tone="warn">
        <Icon name="alert" size={12} />
        {children}
      </Badge>
    );
  return (
    <span className="ends note soft">
      {standing === 'running' && <Spinner />}
      {standing === 'waiting' && <Icon name="clock" size={14} />}
      {children}
    </span>
  );
}

interface ManagedRowProps {
  mark: ReactNode;
  name: string;
  /** Its kind and origin. A row with one is the box's, and shows a lock. */
  note?: string;
  problem?: string | false;
  children: ReactNode;
}

/** One thing that the box brings. */
export function ManagedRow({ mark, name, note, problem, children }: ManagedRowProps) {
  const { say } = useWords();
  return (
    <li className="row still">
      {mark}
      <span className="fill">
        <bdi>{name}</bdi>{' '}
        {note && <Icon name="lock" size={13} role="img" aria-hidden={false} aria-label={say('locked')} />}
        {note && <span className="note soft">{note}</span>}
        {problem && <span className="note warn">{problem}</span>}
      </span>
      {children}
    </li>
  );
}

function standingOf(feature: BoxFeature): Standing {
  if (needsAttention(feature)) return 'warn';
  if (feature.state === 'configured') return 'ok';
  if (feature.state === 'pending') return 'waiting';
  return feature.state === 'preparing' ? 'running' : 'plain';
}

type FeatureRowProps = Pick<ManagedRowProps, 'mark' | 'name' | 'note'> & { feature: BoxFeature & { stage?: string } };

/** How far a feature or a tool has come, and why no further. */
export function FeatureRow({ feature, ...row }: FeatureRowProps) {
  const { say, failure } = useWords();
  const { state, code, stage } = feature;
  const waits = code === 'runtime-background-busy';
  // The mark says both already.
  const isSaid = waits || code === 'runtime-pending';
  return (
    <ManagedRow {...row} problem={code && !isSaid && failure(code, row.note ? 'toolFailed' : 'partFailed')}>
      <StatusMark standing={standingOf(feature)}>
        {say(waits ? 'error.runtime-busy' : stage ? `stage.${stage}` : `state.${state}`)}
      </StatusMark>
    </ManagedRow>
  );
}
