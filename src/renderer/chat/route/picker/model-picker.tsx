/*
 * Puts the model list in a popover behind a button that names the chat's model and where it is
 * served from. The component keeps two pieces of state: whether the popover is open, and the text
 * typed into its list. The button and the window event both open it through `toggle`, which calls
 * `onOpen` first. A choice comes back from the list through the wrappers below, which close the
 * popover before they tell the parent.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { SessionModelOverride } from '../../../../shared/models/session-route.ts';
import { useI18n } from '../../../i18n/index.ts';
import { Button, Icon, Popover } from '../../../ui/index.ts';
import { onWindowEvent } from '../../../window-events.ts';
import type { CatalogStatus } from '../model-config.ts';
import type { ModelGroup } from '../model-groups.ts';
import { currentOption } from './choices.ts';
import { ModelList } from './model-list.tsx';
import { pickerSource, sourceName } from './source.ts';
import './picker.css';

interface ModelPickerProps {
  /** Its tab is the one in view. */
  active: boolean;
  switching: boolean;
  route: SessionModelOverride;
  profileDefault?: SessionModelOverride;
  displayModel: string;
  modelGroups: readonly ModelGroup[];
  /** False when the saved models couldn't be read; undefined while they are. */
  listed?: boolean;
  catalogStatus: CatalogStatus;
  /** Also asked for another try after a failed refresh. */
  onOpen(): void;
  onSelectModel(route: SessionModelOverride): void;
  onSetProfileDefault?(route: SessionModelOverride): void;
  /** Why no default can be chosen here. */
  noDefaultReason?: string;
}

/** Shows a chat's model, and offers the others: for this chat, or as the profile's default. */
export function ModelPicker(props: ModelPickerProps) {
  const { active, switching, route, displayModel, modelGroups, onOpen, onSelectModel, onSetProfileDefault } = props;
  const { t } = useI18n();
  const [open, setOpen] = useState(false);
  const [typed, setTyped] = useState('');
  // Set while rendering, so an open popover is gone before this render reaches the screen; the
  // test of `open` keeps it from repeating.
  if (open && (switching || !active)) setOpen(false);

  function toggle(opens: boolean): void {
    if (switching) return;
    if (opens) onOpen();
    setOpen(opens);
  }
  // Runs the newest `toggle`, so the listener sees the present `switching` and `onOpen` though it
  // is renewed only when `active` changes.
  const openFromElsewhere = useEffectEvent(() => toggle(true));
  // A tab out of view doesn't listen, or one event would reach the picker of every mounted tab.
  useEffect(() => (active ? onWindowEvent('model-picker:open', () => openFromElsewhere()) : undefined), [active]);

  const current = currentOption(
    modelGroups.flatMap(({ models }) => models),
    route,
  );
  const source = current && !switching ? pickerSource(current) : undefined;
  // A local endpoint is named like a custom one: the vendor's label if there is one, else
  // `chat.modelSource.custom`. `boxSite` wins over both.
  const tag =
    current &&
    source &&
    source.kind !== 'unknown' &&
    t(current.boxSite ?? sourceName(current, source.kind === 'managed' ? 'managed' : 'custom'));
  return (
    <Popover
      label={t('modelChoice.title')}
      side="top"
      className="model-picker"
      open={open}
      onOpenChange={toggle}
      trigger={
        <Button
          kind="quiet"
          size="small"
          className="model-trigger"
          busy={switching}
          data-tip={[displayModel, source?.endpoint].filter(Boolean).join(' · ') || undefined}
        >
          <bdi className="cut">{switching ? t('chat.modelSwitch.switching') : displayModel}</bdi>
          {tag && <bdi className="note faint cut">{tag}</bdi>}
          <Icon name="down" />
        </Button>
      }
    >
      <ModelList
        {...props}
        current={current}
        typed={typed}
        onTyped={setTyped}
        onSelectModel={(chosen) => {
          setOpen(false);
          setTyped('');
          onSelectModel(chosen);
        }}
        onSetProfileDefault={
          onSetProfileDefault &&
          ((chosen) => {
            // `typed` stays here, unlike after a choice for the chat, so the next opening shows
            // the same text.
            setOpen(false);
            onSetProfileDefault(chosen);
          })
        }
      />
    </Popover>
  );
}
