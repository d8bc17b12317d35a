/*
 * Opens one shared menu at a row of a tab list and closes tabs in bulk from there, starting from
 * that row's run. `useBatchMenu` keeps only the run's id and the place; a list spreads
 * `openers(runId)` on its rows and renders `menu` once. `BatchMenu` then reads the finished
 * history for its anchor, counts what each mode would close, and hands the chosen mode to
 * `tabs.closeBatch`.
 */
import { type KeyboardEvent, type MouseEvent, useEffect, useState } from 'react';
import { useI18n } from '../../../i18n/index.ts';
import { MenuAt, MenuItem, MenuLabel, type MenuPlace, menuPlace } from '../../../ui/index.ts';
import type { BatchCloseMode, FinishedHistory } from '../../runs/index.ts';
import { BATCH_WORDS, joined, type LabelledRun } from '../labels.ts';
import type { ChatTabs } from '../tabs.ts';

/** One menu for all `runs`, which closes many tabs at once. `openers` gives an element the ways to open it. */
export function useBatchMenu(tabs: ChatTabs, runs: readonly LabelledRun[], onChosen?: () => void) {
  const [opened, setOpened] = useState<{ runId: string; place: MenuPlace }>();
  // Looked up anew at each render, so the menu goes by itself once its run is no longer among
  // `runs`.
  const anchor = runs.find(({ run }) => run.runId === opened?.runId);

  function openers(runId: string) {
    const open = (event: MouseEvent<HTMLElement> | KeyboardEvent<HTMLElement>) => {
      event.preventDefault();
      setOpened({ runId, place: menuPlace(event) });
    };
    return {
      onContextMenu: open,
      onKeyDown(event: KeyboardEvent<HTMLElement>) {
        // Hears keys from all controls within the row, as they bubble up to it.
        if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) open(event);
        else if (event.key === 'Delete') void tabs.closeTab(runId);
      },
    };
  }

  // The key changes with run and place, so opening it elsewhere mounts a new menu, whose
  // `finished` starts empty rather than with the counts of the former anchor.
  const menu = opened && anchor && (
    <BatchMenu
      key={`${opened.runId} ${opened.place.x} ${opened.place.y}`}
      tabs={tabs}
      anchor={anchor}
      place={opened.place}
      onChosen={onChosen}
      onClose={() => setOpened(undefined)}
    />
  );
  // `openAt` is for a caller that works out the place itself, such as a button that belongs to no
  // row.
  return { menu, openers, openAt: (runId: string, place: MenuPlace) => setOpened({ runId, place }) };
}

interface BatchMenuProps {
  tabs: ChatTabs;
  anchor: LabelledRun;
  place: MenuPlace;
  onChosen?(): void;
  onClose(): void;
}

function BatchMenu({ tabs, anchor: { run, label, meta }, place, onChosen, onClose }: BatchMenuProps) {
  const { t } = useI18n();
  // Undefined until read; until then the `ended` mode shows "…" for its count.
  const [finished, setFinished] = useState<FinishedHistory>();
  useEffect(() => {
    void tabs.readBatchFinishedHistory(run.runId).then(setFinished);
  }, [tabs, run.runId]);
  return (
    <MenuAt place={place} label={t('sessions.batchCloseTabs')} onClose={onClose}>
      <MenuLabel>
        <div className="cut">{joined(label, meta)}</div>
      </MenuLabel>
      {(Object.keys(BATCH_WORDS) as BatchCloseMode[]).map((mode) => {
        const count = tabs.batchTargets(mode, run.runId, finished).length;
        return (
          <MenuItem
            key={mode}
            disabled={count === 0}
            note={mode === 'ended' && !finished ? '…' : String(count)}
            onSelect={() => {
              // First, so that a list around the menu can close before its rows go.
              onChosen?.();
              void tabs.closeBatch(mode, run.runId);
            }}
          >
            {t(BATCH_WORDS[mode])}
          </MenuItem>
        );
      })}
    </MenuAt>
  );
}
