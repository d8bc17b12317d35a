/*
 * Shows the reasoning level on a button and offers the others in a menu. The level itself belongs
 * to the parent, and so the check mark follows `value`, not the click. What is kept here is only
 * the state of the menu, which a choice changes once `onChange` has settled. Choices and openings
 * share one `begin`, so that only the latest of them may still change the menu.
 */
import { DropdownMenu } from 'radix-ui';
import { useState } from 'react';
import type { ReasoningLevel } from '../../../../shared/chat/reasoning-effort.ts';
import { useI18n } from '../../../i18n/index.ts';
import { Button, Icon, Menu, MenuLabel } from '../../../ui/index.ts';
import { useLatest } from '../../../use-latest.ts';
import './thinking.css';

/**
 * Also the order in the menu. Each level needs two texts: its name, and the same key with
 * `Description` at the end.
 */
const LEVELS: readonly ReasoningLevel[] = ['auto', 'none', 'low', 'medium', 'high', 'xhigh'];

interface ReasoningEffortPickerProps {
  value: ReasoningLevel;
  /** Rejects when the level wasn't saved. */
  onChange(level: ReasoningLevel): Promise<void>;
  /** The level that the profile sets for this very model, which wins. */
  overriddenBy?: ReasoningLevel;
}

/** How hard the model thinks. The menu stays open until the choice is saved. */
export function ReasoningEffortPicker({ value, onChange, overriddenBy }: ReasoningEffortPickerProps) {
  const { t } = useI18n();
  // `failed` is an open menu too, with an alert above the levels.
  const [menu, setMenu] = useState<'closed' | 'open' | 'failed'>('closed');
  const begin = useLatest();
  /** Neither a later choice nor another opening ends with this one. */
  const choose = (level: ReasoningLevel) => (event: Event) => {
    // Radix closes a menu when an item is selected, unless the event is prevented.
    event.preventDefault();
    const isNewest = begin();
    // The rejection is handled here, so it ends as the alert and nowhere else. If `low` fails
    // after `high` was chosen, `isNewest` is false and nothing is shown for it.
    onChange(level).then(
      () => isNewest() && setMenu('closed'),
      () => isNewest() && setMenu('failed'),
    );
  };
  function toggle(open: boolean) {
    // Retires a choice that is still being saved: should it fail after the user has closed the
    // menu, the menu doesn't spring open again.
    begin();
    setMenu(open ? 'open' : 'closed');
  }
  return (
    <Menu
      side="top"
      className="chat-reasoning-dropdown"
      open={menu !== 'closed'}
      onOpenChange={toggle}
      trigger={
        <Button
          kind="quiet"
          size="small"
          icon="levels"
          data-tip={t('chat.reasoningEffort.title')}
          aria-label={`${t('chat.reasoningEffort.title')}: ${t(`chat.reasoningEffort.${value}`)}`}
        >
          <span className="reasoning-title">{t('chat.reasoningEffort.title')}</span>
          {t(`chat.reasoningEffort.${value}`)}
        </Button>
      }
    >
      <MenuLabel>{t('chat.reasoningEffort.title')}</MenuLabel>
      {overriddenBy && <p className="note overridden">{t('chat.reasoningEffort.overriddenByModel')}</p>}
      <p className="note faint">{t('chat.reasoningEffort.hint')}</p>
      {menu === 'failed' && (
        <p className="note" role="alert">
          {t('chat.reasoningEffort.saveError')}
        </p>
      )}
      <DropdownMenu.RadioGroup value={value}>
        {LEVELS.map((level) => (
          <DropdownMenu.RadioItem key={level} value={level} className="row" onSelect={choose(level)}>
            <span className="fill">
              {t(`chat.reasoningEffort.${level}`)}
              <span className="note faint">{t(`chat.reasoningEffort.${level}Description`)}</span>
            </span>
            {level === value && <Icon name="check" />}
          </DropdownMenu.RadioItem>
        ))}
      </DropdownMenu.RadioGroup>
    </Menu>
  );
}
