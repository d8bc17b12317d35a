import { type ReactNode, useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Button } from './button.tsx';

/** Strangers' lists hold tens of thousands of rows, and drawing them all would freeze the window. */
const ROWS_AT_ONCE = 100;

/** How many rows of a list to draw, and the button that shows more of them. Another search begins anew. */
export function useRowLimit(total: number, search = ''): [limit: number, more: ReactNode] {
  const { t } = useI18n();
  const [asked, setAsked] = useState({ search, limit: ROWS_AT_ONCE });
  const limit = asked.search === search ? asked.limit : ROWS_AT_ONCE;
  const showMore = () => setAsked({ search, limit: limit + ROWS_AT_ONCE });
  return [limit, total > limit && <Button onClick={showMore}>{t('common.showMore')}</Button>];
}

/** The groups up to that many rows in all, which each of them has under `name`. */
export function firstInGroups<Name extends string, Group extends Readonly<Record<Name, readonly unknown[]>>>(
  groups: readonly Group[],
  name: Name,
  limit: number,
): Group[] {
  let left = limit;
  return groups.flatMap((group): Group | [] => {
    const rows = group[name].slice(0, left);
    left -= rows.length;
    return rows.length > 0 ? { ...group, [name]: rows } : [];
  });
}
