import { useStore } from '../../store.ts';
import type { ChatTabs } from './tabs.ts';

/** Says to a screen reader what the agents ask and answer. It always stands: a region that comes with its text is not read. */
export function ChatNews({ tabs }: { tabs: ChatTabs }) {
  const news = useStore(tabs.news);
  return (
    <div className="hide" role="status" aria-live="polite" aria-atomic="false">
      {news.map(({ id, text }) => (
        <p key={id}>{text}</p>
      ))}
    </div>
  );
}
