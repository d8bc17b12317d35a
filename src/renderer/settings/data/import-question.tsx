import { useState } from 'react';
import { IMPORT_LINES, type ImportLine, worksAlone } from '../../../shared/engine/backup.ts';
import { joined, useI18n } from '../../i18n/index.ts';
import { spelledOut } from '../../plain-signs.ts';
import { useStore } from '../../store.ts';
import { Button, ConfirmDialog, Facts, useEndMark, useSettled } from '../../ui/index.ts';
import { MarkedText } from '../marked-text.tsx';
import { AllThings } from './all-things.tsx';
import { type AskedImport, useImporting } from './importing.ts';
import { type Thing, thingsOn } from './things.ts';
import './import-question.css';

/** Whoever made the archive chose its names: none of them may push another, or a line, out of sight. */
const MOST_NAMES = 3;
const MOST_SIGNS = 44;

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
  const text = `settingsPanes.importQuestion.${replaced.length > 0 ? 'text' : 'textAdded'}`;
  const lines = IMPORT_LINES.map((line) => ({ line, things: thingsOn(line, differences) }));
  const all = lines.flatMap(({ things }) => things);
  const bringsAny = all.some(({ isMissing }) => !isMissing);
  const bringsWork = differences.some((it) => !it.isMissing && worksAlone(it));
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
          <MarkedText of={text} values={{ name: shortened(file) }} />
        </p>
        <Facts
          facts={[
            [t('settingsPanes.importQuestion.replaced'), replaced.length > 0 && <Names names={replaced} />],
            [t('settingsPanes.importQuestion.added'), added.length > 0 && <Names names={added} />],
            ...lines.map(({ line, things }) => {
              const isShown = !isWhole && things.length > 0;
              return [
                t(`settingsPanes.importQuestion.lines.${line}`),
                isShown && <Things line={line} things={things} />,
              ] as const;
            }),
          ]}
        />
        {isWhole && <AllThings lines={lines} profileCount={replaced.length + added.length} />}
        {/* Conversations are in no list, and the model reads them once they are continued. */}
        <p>
          {joined(
            bringsAny && t('settingsPanes.importQuestion.power'),
            bringsWork && t('settingsPanes.importQuestion.elsewhere'),
            t('settingsPanes.importQuestion.trust'),
          )}
          {end}
        </p>
        {differences.length > 0 && (
          <Button kind="quiet" aria-expanded={isWhole} onClick={() => setIsWhole(!isWhole)}>
            {isWhole ? t('common.showLess') : t('settingsPanes.importQuestion.showAll', { count: all.length })}
          </Button>
        )}
      </div>
    </ConfirmDialog>
  );
}

/** What the backup lacks is only counted where it brings something, and struck out where it doesn't. */
function Things({ line, things }: { line: ImportLine; things: readonly Thing[] }) {
  const brought = things.filter(({ isMissing }) => !isMissing);
  const named = brought.length > 0 ? brought : things;
  return (
    <Names
      names={named.map(({ name }) => name)}
      count={things.length}
      areMissing={brought.length === 0}
      areHosts={line === 'addresses'}
    />
  );
}

interface NamesProps {
  names: readonly string[];
  /** More than there are names where others are only counted. */
  count?: number;
  areMissing?: boolean;
  /** The end of a host says whose it is. */
  areHosts?: boolean;
}

/** Up to three names on one line, and how many there are besides. */
function Names({ names, count = names.length, areMissing, areHosts = false }: NamesProps) {
  const { t } = useI18n();
  const shown = names.slice(0, MOST_NAMES);
  const Mark = areMissing ? 'del' : 'bdi';
  return (
    <span className="names">
      {shown.map((name, index) => (
        // What runs from the right loses its beginning.
        <Mark key={name} className="cut" dir={areHosts ? 'rtl' : 'auto'}>
          <bdi dir={areHosts ? 'ltr' : undefined}>
            {shortened(name, areHosts)}
            {index < shown.length - 1 && t('settingsPanes.importQuestion.comma')}
          </bdi>
        </Mark>
      ))}
      {count > shown.length && (
        <span className="soft">{t('settingsPanes.importQuestion.more', { count: count - shown.length })}</span>
      )}
    </span>
  );
}

/** A first cut, so that no endless name has to be laid out. */
function shortened(name: string, keepsEnd = false): string {
  const signs = [...spelledOut(keepsEnd ? name.slice(-4 * MOST_SIGNS) : name.slice(0, 4 * MOST_SIGNS))];
  const text = signs.join('').replace(/\s+/g, ' ');
  if (signs.length <= MOST_SIGNS) return text;
  return keepsEnd ? `…${signs.slice(1 - MOST_SIGNS).join('')}` : `${signs.slice(0, MOST_SIGNS - 1).join('')}…`;
}
