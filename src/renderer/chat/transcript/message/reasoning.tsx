import { memo, useId, useLayoutEffect, useRef } from 'react';
import { useI18n } from '../../../i18n/index.ts';
import { Icon, Spinner } from '../../../ui/index.ts';
import type { ReasoningMessage } from '../../rows/index.ts';
import { useToolDisclosure } from '../disclosure.tsx';
import { AgentMarkdown } from '../markdown/markdown.tsx';

interface ReasoningRowProps {
  msg: ReasoningMessage;
  active: boolean;
  /** The user wants thoughts open. */
  expanded: boolean;
}

/** What the model thought. Stands open while it thinks, then folds itself away. */
export const ReasoningRow = memo(function ReasoningRow({ msg, active, expanded }: ReasoningRowProps) {
  const { t } = useI18n();
  const [open, setOpen] = useToolDisclosure(`reasoning:${msg.id}`, active || expanded);
  const textId = useId();
  const text = useRef<HTMLDivElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: follows the text as it grows.
  useLayoutEffect(() => {
    if (active && text.current) text.current.scrollTop = text.current.scrollHeight;
  }, [msg.text, active]);

  return (
    <section className="reasoning">
      <button type="button" aria-expanded={open} aria-controls={textId} onClick={() => setOpen(!open)}>
        {active && <Spinner />}
        {t(active ? 'chat.thinking' : 'chat.thought')}
        <Icon name="next" className="turn" />
      </button>
      {open && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: long thoughts scroll by keyboard too.
        <div id={textId} ref={text} tabIndex={0} className="prose">
          <AgentMarkdown scope={`thought ${msg.id}`} grows={active}>
            {msg.text}
          </AgentMarkdown>
        </div>
      )}
    </section>
  );
});
