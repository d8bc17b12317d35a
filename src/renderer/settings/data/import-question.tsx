import { useState } from 'react';
import { IMPORT_LINES } from '../../../shared/engine/backup.ts';
import { useI18n } from '../../i18n/index.ts';
import { spelledOut } from '../../plain-signs.ts';
import { useStore } from '../../store.ts';
import { Button, ConfirmDialog, Facts, useEndMark, useSettled } from '../../ui/index.ts';
import { AllThings } from './all-things.tsx';
import { type AskedImport, useImporting } from './importing.ts';
import { type Thing, thingsOn } from './things.ts';
import './import-question.css';

/** Whoever made the archive chose its names: none of them may push another, or a line, out of sight. */
const MOST_NAMES = 3;
const MOST_SIGNS = { file: 44, name: 30 };

/** The one question of an import: whose content goes, and what the backup has otherwise. It stands over whatever is open. */
export function ImportQuestion() {
  const asked = useStore(useImporting(), ({ question }) => question);
  return asked && <ImportDialog key={asked.about.digest} {...asked} />;
}

function ImportDialog({ file, about: { replaced, added, differences }, answer }: AskedImport) {
  const { t } = useI18n();
  const [isWhole, setIsWhole] = useState(false);
  const [end, isRead] = useEndMark();
  const isSettled = useSettled(); // It comes by itself, perhaps into the middle of a press.
  const text = t(`settingsPanes.importQuestion.${replaced.length > 0 ? 'text' : 'textAdded'}`, {
    name: shortened(file, MOST_SIGNS.file),
  });
  const lines = IMPORT_LINES.map((line) => ({ line, things: thingsOn(line, differences) }));
  const count = lines.reduce((sum, { things }) => sum + things.length, 0);
  return (
    <ConfirmDialog
      open
      danger
      title={t('settingsPanes.importQuestion.title')}
      confirmLabel={t('settingsPanes.importQuestion.confirm')}
      cancelLabel={t('common.cancel')}
      held={isRead === false ? t('settingsPanes.importQuestion.unread') : !(isRead && isSettled)}
      onConfirm={() => answer(true)}
      onCancel={() => answer(false)}
    >
      <div className="import-question">
        <p>
          {text}
          {differences.length === 0 && end}
        </p>
        <Facts
          facts={[
            [t('settingsPanes.importQuestion.replaced'), replaced.length > 0 && <Names names={replaced} />],
            [t('settingsPanes.importQuestion.added'), added.length > 0 && <Names names={added} />],
            ...lines.map(({ line, things }) => {
              const isShown = !isWhole && things.length > 0;
              return [t(`settingsPanes.importQuestion.lines.${line}`), isShown && <Things things={things} />] as const;
            }),
          ]}
        />
        {isWhole && <AllThings lines={lines} profileCount={replaced.length + added.length} />}
        {differences.length > 0 && (
          <>
            <p>
              {t('settingsPanes.importQuestion.trust')}
              {end}
            </p>
            <Button kind="quiet" aria-expanded={isWhole} onClick={() => setIsWhole(!isWhole)}>
              {isWhole ? t('common.showLess') : t('settingsPanes.importQuestion.showAll', { count })}
            </Button>
          </>
        )}
      </div>
    </ConfirmDialog>
  );
}

/** What the backup lacks is only counted where it brings something, and struck out where it doesn't. */
function Things({ things }: { things: readonly Thing[] }) {
  const brought = things.filter(({ isMissing }) => !isMissing);
  const named = brought.length > 0 ? brought : things;
  return <Names names={named.map(({ name }) => name)} count={things.length} areMissing={brought.length === 0} />;
}

interface NamesProps {
  names: readonly string[];
  /** More than there are names where others are only counted. */
  count?: number;
  areMissing?: boolean;
}

/** Up to three names on one line, and how many there are besides. */
function Names({ names, count = names.length, areMissing }: NamesProps) {
  const { t } = useI18n();
  const shown = names.slice(0, MOST_NAMES);
  const Mark = areMissing ? 'del' : 'bdi';
  return (
    <span className="names">
      {shown.map((name, index) => (
        <span className="cut" key={name}>
          <Mark dir="auto">{shortened(name, MOST_SIGNS.name)}</Mark>
          {index < shown.length - 1 && t('settingsPanes.importQuestion.comma')}
        </span>
      ))}
      {count > shown.length && (
        <span className="soft">{t('settingsPanes.importQuestion.more', { count: count - shown.length })}</span>
      )}
    </span>
  );
}

function shortened(name: string, most: number): string {
  const signs = [...spelledOut(name.slice(0, 4 * most)).replace(/\s+/g, ' ')];
  return signs.length > most ? `${signs.slice(0, most - 1).join('')}…` : signs.join('');
}
