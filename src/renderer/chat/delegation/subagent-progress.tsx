import { memo, useEffect, useMemo, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import type { ChatMessage } from '../rows/index.ts';
import { panelTasks } from './slots.ts';
import { TaskList } from './task-list.tsx';

interface SubagentProgressProps {
  /** The rows of one batch, or a run of children's rows. */
  messages: readonly ChatMessage[];
  onOpenResult(rowId: string): void;
}

/** What became of the tasks that the agent handed out. It opens by itself when any is under way. */
export const SubagentProgress = memo(function SubagentProgress({ messages, onOpenResult }: SubagentProgressProps) {
  const { t, locale } = useI18n();
  const { shown, counted } = useMemo(() => panelTasks(messages, locale), [messages, locale]);
  const isActive = counted.some(({ status }) => status === 'running' || status === 'dispatched');
  const [open, setOpen] = useState(isActive);
  useEffect(() => {
    if (isActive) setOpen(true);
  }, [isActive]);

  if (shown.length === 0) return null;
  return (
    <section className="subtasks">
      <TaskList
        title={t('chat.delegation.title')}
        toggleLabel={t('chat.delegation.toggle')}
        tasks={shown}
        counted={counted}
        open={open}
        onOpenChange={setOpen}
        onOpenResult={onOpenResult}
      />
    </section>
  );
});
