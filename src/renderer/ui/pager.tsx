import { useI18n } from '../i18n/index.ts';
import { Button } from './button.tsx';
import { Select } from './select.tsx';

interface PagerProps {
  /** The first is 1. */
  page: number;
  pages: number;
  onChange(page: number): void;
  /** Lets the user say how many rows a page has. */
  size?: { value: number; options: readonly number[]; onChange(size: number): void };
}

/** Turns the pages of a long list. */
export function Pager({ page, pages, onChange, size }: PagerProps) {
  const { t, locale } = useI18n();
  const last = Math.max(1, pages);
  const turn = (label: string, to: number) => {
    const possible = to >= 1 && (to <= last || to < page);
    // Not `disabled`: whoever reaches the last page by keyboard would lose the focus.
    return (
      <Button size="small" aria-disabled={!possible} onClick={() => possible && onChange(Math.min(to, last))}>
        {label}
      </Button>
    );
  };
  return (
    <div className="ends pager">
      {size && (
        // biome-ignore lint/a11y/noLabelWithoutControl: the select is one.
        <label className="ends soft">
          {t('common.pager.size')}
          <Select className="num" value={size.value} onChange={(next) => size.onChange(Number(next))}>
            {size.options.map((option) => (
              <option key={option}>{option}</option>
            ))}
          </Select>
        </label>
      )}
      <span className="fill" />
      <span className="num soft" role="status">
        {page.toLocaleString(locale)} / {last.toLocaleString(locale)}
      </span>
      {turn(t('common.pager.previous'), page - 1)}
      {turn(t('common.pager.next'), page + 1)}
    </div>
  );
}
