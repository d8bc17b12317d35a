/*
 * Draws the unfinished background tasks of the batch that `activeBatch` finds in the messages, and
 * tells the parent through `onActive` whether there is one. Without a batch it draws nothing.
 */
import { memo, useEffect, useMemo, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import type { ChatMessage } from '../rows/index.ts';
import { activeBatch } from './slots.ts';
import { TaskList } from './task-list.tsx';

/** Keeps the tasks that still run in the background in sight, wherever their panel has scrolled to. */
export const ActiveDelegationStrip = memo(function ActiveDelegationStrip({
  messages,
  onActive,
}: {
  messages: readonly ChatMessage[];
  /**
   * Pass a stable function: a new one reruns the effect, so the old one is told false first.
   */
  onActive(isActive: boolean): void;
}) {
  const { t, locale } = useI18n();
  const batch = useMemo(() => activeBatch(messages, locale), [messages, locale]);
  // Holds the id of the folded batch, not a flag, so that the next batch starts out open.
  const [folded, setFolded] = useState<string>();
  const isActive = batch !== undefined;
  useEffect(() => {
    onActive(isActive);
    return () => onActive(false);
  }, [onActive, isActive]);
  if (!batch) return null;
  return (
    <section className="subtasks above-composer" aria-label={t('chat.delegation.liveTasksRegion')}>
      <TaskList
        title={t('chat.delegation.liveTitle', { count: batch.pending.length })}
        toggleLabel={t('chat.delegation.toggleLiveTasks')}
        tasks={batch.pending}
        counted={batch.pending}
        open={folded !== batch.batchId}
        onOpenChange={(open) => setFolded(open ? undefined : batch.batchId)}
      />
    </section>
  );
});
