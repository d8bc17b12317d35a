import { memo, useId, useLayoutEffect, useRef } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Icon, Spinner } from '../../ui/index.ts';
import type { ReasoningMessage } from '../rows/index.ts';
import { useToolDisclosure } from './disclosure.tsx';

/** What the model thought. Stands open while it thinks, then folds itself away. */
export const Reasoning = memo(function Reasoning({ row, active }: { row: ReasoningMessage; active: boolean }) {
  const { t } = useI18n();
  const [open, setOpen] = useToolDisclosure(`reasoning:${row.id}`, active);
  const textId = useId();
  const text = useRef<HTMLDivElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: follows the text as it grows.
  useLayoutEffect(() => {
    if (active && text.current) text.current.scrollTop = text.current.scrollHeight;
  }, [row.text, active]);

  return (
    <section className="reasoning">
      <button type="button" aria-expanded={open} aria-controls={textId} onClick={() => setOpen(!open)}>
        {active && <Spinner />}
        {t(active ? 'chat.thinking' : 'chat.thought')}
        <Icon name="next" className="turn" />
      </button>
      {open && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: long thoughts scroll by keyboard too.
        <div id={textId} ref={text} tabIndex={0}>
          {row.text}
        </div>
      )}
    </section>
  );
});
