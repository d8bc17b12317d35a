/*
 * Shows the checkbox for one toolset and asks for confirmation before a high-risk one is turned
 * on. The state belongs to the parent, so a declined question leaves the box as it was.
 */
import { HIGH_RISK_TOOLSETS, MESSAGING_TOOLSETS } from '../../shared/messaging/catalog.ts';
import { useI18n } from '../i18n/index.ts';
import { Badge, Check, Field, useConfirm } from '../ui/index.ts';

export function ToolsetField({
  toolset,
  enabled,
  onChange,
}: {
  toolset: string;
  enabled: boolean;
  onChange(enabled: boolean): void;
}) {
  const { t } = useI18n();
  const [confirm, question] = useConfirm();
  const name = t(`gateway.toolsetLabel.${toolset}`, { defaultValue: MESSAGING_TOOLSETS[toolset] ?? toolset });
  const general = t(`tools.${toolset}.description`, { defaultValue: name });
  // The texts fall back from messaging description to general description to name. If help ends up
  // equal to the name, it is hidden.
  const help = t(`gateway.toolsetDesc.${toolset}`, { defaultValue: general });
  const risky = HIGH_RISK_TOOLSETS.includes(toolset);

  async function change(on: boolean) {
    const warning = { title: t('gateway.strongWarning'), text: t('gateway.riskDesc', { name }), danger: true };
    // Turning off, or turning on a toolset without high risk, skips the question.
    if (!on || !risky || (await confirm({ ...warning, confirmLabel: t('gateway.enableAnyway') }))) onChange(on);
  }

  return (
    <>
      <Field
        across
        label={
          <>
            {name} {risky && <Badge tone="warn">{t('gateway.highRisk')}</Badge>}
          </>
        }
        help={help !== name && help}
      >
        <Check checked={enabled} onChange={change} />
      </Field>
      {question}
    </>
  );
}
