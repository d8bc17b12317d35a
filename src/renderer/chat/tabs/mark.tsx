import { Icon, Spinner } from '../../ui/index.ts';
import type { Mark } from '../runs/index.ts';
import './tabs.css';

/** Each has a shape of its own, and only work moves. Its words belong to the name of what it stands on. */
export function MarkSign({ mark }: { mark: Mark }) {
  return (
    <span className="mark-sign">
      {mark === 'running' && <Spinner />}
      {mark === 'asking' && <Icon name="question" className="warn" />}
      {mark === 'unseen' && <span className="dot" />}
    </span>
  );
}
