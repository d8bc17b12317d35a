/*
 * Draws one headed list of skills, and chooses heading and body by how much is known about the
 * list. A complete list is headed by its count, an incomplete one by a plain title.
 */
import type { ReactNode } from 'react';
import { useI18n } from '../../i18n/index.ts';
import type { Count } from './lists.ts';

/**
 * The keys double as the middle of the count messages: `curated` needs both `skills.curatedCount`
 * and `skills.curatedFilteredCount`.
 */
const WORDS = {
  installed: { label: 'skills.installedTab', uncounted: 'skills.installedTab' },
  curated: { label: 'skills.curated', uncounted: 'skills.availableTab' },
};

interface SectionProps {
  kind: keyof typeof WORDS;
  count: Count;
  searching: boolean;
  /** What is the matter with the list. */
  state?: ReactNode;
  /** Said when the list is known to have no row. */
  empty: string;
  /** Stands below the rows. */
  more?: ReactNode;
  children: ReactNode;
}

export function Section({
  kind,
  count: { shown, total, complete },
  searching,
  state,
  empty,
  more,
  children,
}: SectionProps) {
  const { t } = useI18n();
  // A search that leaves 3 of 10 passes count 3 and total 10. If nothing is shown and the list is
  // incomplete, the `empty` text is withheld too, and only `state` speaks.
  const counted = t(searching ? `skills.${kind}FilteredCount` : `skills.${kind}Count`, { count: shown, total });
  return (
    <section className="stack" aria-label={t(WORDS[kind].label)}>
      <h2>{complete ? counted : t(WORDS[kind].uncounted)}</h2>
      {state}
      {shown > 0 ? <ul className="list">{children}</ul> : complete && <p className="soft">{empty}</p>}
      {more && <div>{more}</div>}
    </section>
  );
}
