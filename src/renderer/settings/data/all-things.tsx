/*
 * Lists the things of an import question under their lines, each with its differences. One row
 * limit covers all the groups together, and names and details pass through `spelledOut` before
 * they are shown.
 */
import type { ImportLine } from '../../../shared/engine/backup.ts';
import { useI18n } from '../../i18n/index.ts';
import { spelledOut } from '../../plain-signs.ts';
import { firstInGroups, useRowLimit } from '../../ui/index.ts';
import type { Thing } from './things.ts';

interface AllThingsProps {
  lines: readonly { line: ImportLine; things: Thing[] }[];
  /** What doesn't concern all of these names its own. */
  profileCount: number;
}

/** The whole list of the question, with what each thing says. */
export function AllThings({ lines, profileCount }: AllThingsProps) {
  const { t } = useI18n();
  // Counts things, not differences: lines with 3 and 5 things make 8 rows, however many notes
  // stand under each.
  const [limit, more] = useRowLimit(lines.reduce((sum, { things }) => sum + things.length, 0));
  return (
    <div className="all">
      {firstInGroups(lines, 'things', limit).map(({ line, things }) => (
        <section key={line}>
          <h4>{t(`settingsPanes.importQuestion.lines.${line}`)}</h4>
          <ul>
            {things.map(({ name, differences }) => (
              <li key={name}>
                <bdi>{spelledOut(name)}</bdi>
                {differences.map(({ detail = '', isMissing, agents }) => {
                  // Agents are named only when some profile is left out: of 3 profiles, a
                  // difference for 2 names both, one for all 3 names none. With nothing to note
                  // the text is empty and no badge is drawn.
                  const notes = [
                    ...(isMissing ? [t('settingsPanes.importQuestion.missing')] : []),
                    ...(agents.length < profileCount ? agents : []),
                  ].join(', ');
                  return (
                    <p key={[detail, isMissing].join()} className="note soft">
                      {notes && <span className="badge">{notes}</span>}
                      {spelledOut(detail)}
                    </p>
                  );
                })}
              </li>
            ))}
          </ul>
        </section>
      ))}
      {more}
    </div>
  );
}
