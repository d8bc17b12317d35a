import type { ComponentProps, Key, ReactNode } from 'react';
import { classes } from './classes.ts';

export interface Column<Row> {
  /** Tells the column from the others, too. */
  head: string;
  cell(row: Row): ReactNode;
  /** "num": figures, aligned at the end. "fill": takes the room that is left. "actions": buttons, under a silent head. */
  kind?: 'num' | 'fill' | 'actions';
  /** Left out on a narrow page. */
  ifWide?: boolean;
}

interface TableProps<Row> {
  /** What it lists, for screen readers. */
  label: string;
  columns: readonly Column<Row>[];
  rows: readonly Row[];
  rowKey(row: Row): Key;
  /** Marks a row or makes it answer: `aria-selected`, `onClick`. */
  rowProps?(row: Row): ComponentProps<'tr'>;
  /** Stands in place of a table without rows. */
  empty?: ReactNode;
  className?: string;
}

/** For what is compared column by column. */
export function Table<Row>({ label, columns, rows, rowKey, rowProps, empty, className }: TableProps<Row>) {
  if (rows.length === 0 && empty) return empty;
  const look = ({ kind, ifWide }: Column<Row>) => classes(kind, ifWide && 'if-wide');
  return (
    <div className={classes('list', className)}>
      <table className="table" aria-label={label}>
        <thead>
          <tr>
            {columns.map((column) => (
              <th key={column.head} scope="col" className={look(column)}>
                {column.kind === 'actions' ? <span className="hide">{column.head}</span> : column.head}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row) => (
            <tr key={rowKey(row)} {...rowProps?.(row)}>
              {columns.map((column) => (
                <td key={column.head} className={look(column)}>
                  {column.kind === 'actions' ? <span className="ends">{column.cell(row)}</span> : column.cell(row)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
