import { type ImportQuestion, NEWCOMER_KINDS, type Newcomer } from '../../../shared/engine/backup.ts';
import { useI18n } from '../../i18n/index.ts';
import { ConfirmDialog, Facts } from '../../ui/index.ts';
import './import-question.css';

export interface AskedImport {
  file: string;
  about: ImportQuestion;
  answer(isAgreed: boolean): void;
}

/** The one question of an import: whose content goes, and what the backup would run or send to. */
export function ImportDialog({ asked: { file, about, answer } }: { asked: AskedImport }) {
  const { t } = useI18n();
  const { replaced, added, newcomers } = about;
  const agentCount = replaced.length + added.length;
  return (
    <ConfirmDialog
      open
      danger
      title={t('settingsPanes.importQuestion.title')}
      confirmLabel={t('settingsPanes.importQuestion.confirm')}
      cancelLabel={t('common.cancel')}
      onConfirm={() => answer(true)}
      onCancel={() => answer(false)}
    >
      <div className="import-question">
        <p>{t('settingsPanes.importQuestion.text', { name: file })}</p>
        <Facts
          facts={[
            [t('settingsPanes.importQuestion.replaced'), replaced.join(', ')],
            [t('settingsPanes.importQuestion.added'), added.join(', ')],
          ]}
        />
        {newcomers.length > 0 && <p>{t('settingsPanes.importQuestion.newcomers')}</p>}
        {NEWCOMER_KINDS.map((kind) => (
          <Newcomers key={kind} newcomers={newcomers.filter((it) => it.kind === kind)} agentCount={agentCount} />
        ))}
      </div>
    </ConfirmDialog>
  );
}

/** Those of one kind. What not all agents would get says whose it is. */
function Newcomers({ newcomers, agentCount }: { newcomers: Newcomer[]; agentCount: number }) {
  const { t } = useI18n();
  const [first] = newcomers;
  if (!first) return null;
  return (
    <section>
      <h4>{t(`settingsPanes.importQuestion.kinds.${first.kind}`)}</h4>
      <ul>
        {newcomers.map(({ text, agents }) => (
          <li key={text}>
            <bdi className="code">{text}</bdi>
            {agents.length < agentCount && <p className="note soft">{agents.join(', ')}</p>}
          </li>
        ))}
      </ul>
    </section>
  );
}
