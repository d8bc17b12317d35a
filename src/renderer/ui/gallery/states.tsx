/*
 * Shows the pieces that report a condition: banners, progress, badges, placeholders and a drop
 * zone. Its one state makes the whole section fail when the last button is pressed.
 */
import { useState } from 'react';
import { Badge, Banner, Button, DropZone, Empty, LoadFailure, Progress, Skeleton, toast } from '../index.ts';
import { useWords } from './words.ts';

export function States() {
  const w = useWords();
  const [broken, setBroken] = useState(false);
  // Thrown while drawing and not in the button's handler, because React passes only errors of the
  // former kind to an error boundary. It stands after the hooks, whose order must not vary.
  if (broken) throw new Error('A drawing that fails on purpose');
  // Dropping several files names just the first in a toast; an empty list gives undefined and no
  // toast.
  return (
    <>
      <div className="two">
        <Banner>{w.local}</Banner>
        <Banner tone="ok">{w.saved}</Banner>
        <Banner tone="warn">{w.final}</Banner>
        <LoadFailure onRetry={() => {}}>{w.unread}</LoadFailure>
        <Progress label={w.tokens} value={30} />
        <Progress label={w.tokens} value={82} tone="warn" />
      </div>
      <div className="ends">
        <Badge>{w.standard}</Badge>
        <Badge tone="ok">{w.active}</Badge>
        <Badge tone="warn">{w.failed}</Badge>
      </div>
      <DropZone onDrop={([file]) => file && toast(file.name)} actions={<Button size="small">{w.choose}</Button>}>
        {w.drop}
      </DropZone>
      <Skeleton rows={2} />
      <Empty icon="puzzle" title={w.empty}>
        {w.about}
        <Button onClick={() => setBroken(true)}>{w.breakIt}</Button>
      </Empty>
    </>
  );
}
