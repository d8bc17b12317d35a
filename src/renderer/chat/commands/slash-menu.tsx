/*
 * Shows the matching commands while a slash word is being typed, and lets keys or the mouse choose
 * one. SlashMenu decides from the field's events whether the menu is open. OpenMenu turns the text
 * into rows, holds the selection and lends the field a key handler through the shared keys ref,
 * and CommandList draws and scrolls the rows. A choice closes the menu first, then runs the
 * command or, if it takes arguments, inserts its name.
 */
import { Fragment, useEffect, useEffectEvent, useId, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Button, Spinner } from '../../ui/index.ts';
import type { CommandMenuPlace } from '../composer/index.ts';
import type { CatalogSource } from './catalog-source.ts';
import { CommandIcon } from './icons.tsx';
import {
  SLASH_COMMAND_GROUP_HEIGHT as GROUP,
  SLASH_COMMAND_ROW_HEIGHT as ROW,
  type SlashMenuCommand,
  slashMenuRows,
} from './menu-rows.ts';
import './commands.css';

/**
 * Stands for the height of the scrolling box when the rows in sight are worked out. A box taller
 * than this and the overscan together would show a gap at its lower end.
 */
const SLASH_COMMAND_VIEWPORT_HEIGHT = 420;
const SLASH_COMMAND_OVERSCAN = 4;

interface SlashMenuProps extends CommandMenuPlace {
  catalog: CatalogSource;
  /** The menu opens: time to ask the engine for its commands. */
  onOpen(): void;
}

/**
 * "/" and "/mod" pass; "/model " with its space and "/a/b" don't.
 */
const isSlashWord = (text: string): boolean => /^\/[^\s/]*$/.test(text);

/** An input method parts the syllables of what it takes for a word of its language. */
const withoutGaps = (text: string): string => text.replace(/[\s'’]/g, '');

/** The commands above the text field, while a name is being typed. The focus stays in the field. */
export function SlashMenu(props: SlashMenuProps) {
  const { text, field } = props;
  // Only typing opens it: a text that is recalled or given back leaves the keys to the field.
  const [typed, setTyped] = useState<string>();
  const [composing, setComposing] = useState(false);
  // During composition "/ni hao" counts as "/nihao"; otherwise the gap would close the menu in the
  // middle of a word.
  const word = composing ? withoutGaps(text) : text;
  // State set during rendering makes React render again at once. The check for undefined ends that
  // after one round.
  if (typed !== undefined && !isSlashWord(word)) setTyped(undefined);
  useEffect(() => {
    const element = field.current;
    // Passed as the options of each listener, which read its signal, so one abort takes all four
    // off.
    const ended = new AbortController();
    function onInput({ target }: Event): void {
      if (!element || target !== element) return;
      const { value } = element;
      // Closed, it takes a slash word to open; open, it follows any value, and the render above
      // decides whether that still fits.
      setTyped((before) => (before !== undefined || isSlashWord(value) ? value : undefined));
    }
    // On the document, so that the draft has the new text first.
    document.addEventListener('input', onInput, ended);
    element?.addEventListener('blur', () => setTyped(undefined), ended);
    element?.addEventListener('compositionstart', () => setComposing(true), ended);
    element?.addEventListener('compositionend', () => setComposing(false), ended);
    return () => ended.abort();
  }, [field]);
  // A text set by code fires no input event, so it differs from what was typed and the menu stays
  // away.
  if (typed !== text || !isSlashWord(word)) return null;
  return <OpenMenu {...props} text={word} onClose={() => setTyped(undefined)} />;
}

function OpenMenu({ text, field, keys, insert, run, catalog, onOpen, onClose }: SlashMenuProps & { onClose(): void }) {
  const { t, locale } = useI18n();
  const { commands, availability } = useStore(catalog);
  const rows = useMemo(() => slashMenuRows(commands, text, locale), [commands, text, locale]);
  const [chosen, setChosen] = useState({ text, name: '' });
  // A choice holds just for the text it was made in. After another letter nothing matches,
  // findIndex gives -1, and the first row, the best match, is selected again.
  const index = Math.max(
    0,
    rows.findIndex(({ name }) => chosen.text === text && name === chosen.name),
  );
  const selected = rows[index];
  const listId = useId();

  // Runs once per opening yet calls the latest onOpen; as a dependency, a new function on each
  // render would ask the engine again and again.
  const opened = useEffectEvent(onOpen);
  useEffect(() => opened(), []);

  function choose({ name, takesArgs }: SlashMenuCommand): void {
    onClose();
    if (takesArgs) insert(`${name} `);
    else run(name);
  }

  // Has no dependency list on purpose: the handler closes over the rows and the selection, and
  // must be replaced after each render before the next key arrives. It returns true for a key it
  // has dealt with and false for one left to the field.
  useLayoutEffect(() => {
    keys.current = ({ key, shiftKey }) => {
      // The list wraps around. Of 5 rows, Up from index 0 gives -1, which at() reads as the last
      // row, and Down from index 4 gives 5 % 5 = 0.
      const step = key === 'ArrowDown' ? 1 : key === 'ArrowUp' ? -1 : 0;
      if (key === 'Escape') onClose();
      else if (!selected || shiftKey) return false;
      else if (step !== 0) setChosen({ text, name: rows.at((index + step) % rows.length)?.name ?? '' });
      else if (key === 'Tab') insert(`${selected.name} `);
      // A name that is typed in full is sent as it stands.
      else if (key === 'Enter' && selected.name !== text.toLowerCase()) choose(selected);
      else return false;
      return true;
    };
    const element = field.current;
    element?.setAttribute('aria-controls', listId);
    // Must be built like the id of the row's button in CommandList, or the field points at
    // nothing.
    if (selected) element?.setAttribute('aria-activedescendant', listId + selected.name);
    return () => {
      keys.current = null;
      element?.removeAttribute('aria-controls');
      element?.removeAttribute('aria-activedescendant');
    };
  });

  // With no match the menu still stays while the list is pending, to show the spinner or the retry
  // button.
  const isPending = availability === 'loading' || availability === 'error';
  if (!selected && !isPending) return null;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press in the menu must leave the focus in the field.
    <div className="menu slash-menu" onMouseDown={(event) => event.preventDefault()}>
      {selected && <CommandList id={listId} rows={rows} selected={selected} onChoose={choose} />}
      {isPending && (
        <p className="note soft" role="status">
          {availability === 'loading' && <Spinner />}
          <span className="fill">
            {t(availability === 'loading' ? 'chat.commandCatalog.loading' : 'chat.commandCatalog.unavailable')}
          </span>
          {availability === 'error' && (
            <Button size="small" onClick={onOpen}>
              {t('chat.commandCatalog.retry')}
            </Button>
          )}
        </p>
      )}
      <p className="note faint">
        <span>↑↓ {t('chat.commandMenu.navigate')}</span>
        <span>Enter {t('chat.commandMenu.select')}</span>
        <span className="fill">Tab {t('chat.commandMenu.complete')}</span>
        <span>{t('chat.commandMenu.count', { count: rows.length })}</span>
      </p>
    </div>
  );
}

interface CommandListProps {
  id: string;
  rows: readonly SlashMenuCommand[];
  /**
   * Must be an element of rows itself, since rows are compared with it by identity.
   */
  selected: SlashMenuCommand;
  onChoose(row: SlashMenuCommand): void;
}

/** An engine may have hundreds of skills: only the rows in sight are drawn. */
function CommandList({ id, rows, selected, onChoose }: CommandListProps) {
  const { t } = useI18n();
  const scroller = useRef<HTMLDivElement>(null);
  const [scrolled, setScrolled] = useState(0);
  useLayoutEffect(() => {
    const box = scroller.current;
    if (!box) return;
    const top = selected.top - (selected.opensGroup ? GROUP : 0);
    // Scrolls no further than needed. In a box of 420, a row at 444 ends at 496, so the box moves
    // from 0 to 76; a row above the edge is brought to the top, with its group label if it opens
    // one.
    box.scrollTop = Math.min(top, Math.max(box.scrollTop, selected.top + ROW - box.clientHeight));
  }, [selected]);

  const margin = SLASH_COMMAND_OVERSCAN * ROW;
  // The selected row is drawn wherever it lies, because aria-activedescendant needs its element.
  // Scrolled to 1000, the others are those with a top between 740 and 1628.
  const isDrawn = (row: SlashMenuCommand) =>
    row === selected ||
    (row.top > scrolled - margin - ROW && row.top < scrolled + SLASH_COMMAND_VIEWPORT_HEIGHT + margin);
  return (
    <div
      ref={scroller}
      className="scroll"
      tabIndex={-1}
      onScroll={({ currentTarget }) => setScrolled(currentTarget.scrollTop)}
    >
      <div
        id={id}
        role="listbox"
        aria-label={t('chat.availableCommands')}
        style={{ blockSize: (rows.at(-1)?.top ?? 0) + ROW }}
      >
        {rows.filter(isDrawn).map((row) => (
          <Fragment key={row.name}>
            {row.opensGroup && (
              <div className="label" aria-hidden="true" style={{ insetBlockStart: row.top - GROUP, blockSize: GROUP }}>
                {t(`chat.commandMenu.groups.${row.category}`)}
              </div>
            )}
            <button
              type="button"
              id={id + row.name}
              className="row"
              role="option"
              tabIndex={-1}
              aria-selected={row === selected}
              aria-posinset={rows.indexOf(row) + 1}
              aria-setsize={rows.length}
              style={{ insetBlockStart: row.top, blockSize: ROW }}
              onClick={() => onChoose(row)}
            >
              <CommandIcon name={row.name.slice(1)} category={row.category} />
              <span className="fill">
                <bdi dir="ltr">{row.name}</bdi>
                <span className="note soft cut">{row.description}</span>
              </span>
            </button>
          </Fragment>
        ))}
      </div>
    </div>
  );
}
