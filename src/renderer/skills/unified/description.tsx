/*
 * Shows a skill's text as Markdown in a dialog, without the front matter. Only a block at the very
 * start that is closed by a second `---` is cut, so an unclosed one stays in the text.
 */
import type { ReactNode } from 'react';
import { AgentMarkdown } from '../../chat/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { Dialog } from '../../ui/index.ts';

export interface SkillText {
  title: string;
  text: string;
}

/** Markdown would make a rule and a heading of it. */
const FRONT_MATTER = /^\uFEFF?---\r?\n[\s\S]*?\n---[ \t]*(\r?\n|$)/;

export function Description({ title, text, footer, onClose }: SkillText & { footer?: ReactNode; onClose(): void }) {
  const { t } = useI18n();
  return (
    <Dialog
      open
      title={title}
      closeLabel={t('common.close')}
      isText
      onClose={onClose}
      footer={footer}
      className="skill-description"
    >
      <div className="prose">
        <AgentMarkdown>{text.replace(FRONT_MATTER, '')}</AgentMarkdown>
      </div>
    </Dialog>
  );
}
