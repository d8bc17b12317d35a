import { type KeyboardEvent, type MouseEvent, type ReactNode, useState } from 'react';
import { useStore } from '../../store.ts';
import { classes, IconButton, type MenuPlace, menuPlace } from '../../ui/index.ts';
import type { SessionManagementController } from './controller.ts';
import { RenameField } from './rename-field.tsx';
import type { Origin } from './types.ts';
import './management.css';

interface ManagedRowProps {
  management: SessionManagementController;
  origin: Origin;
  id: string;
  className?: string;
  active: boolean;
  /** Tab stops here; the arrow keys reach every row. */
  tabStop: boolean;
  /** The conversation's, for those who hear which menu they open. */
  name: string;
  /** What opens the conversation; the rename field takes its place. */
  title: ReactNode;
  /** Lines below the title, which stay while it is renamed. */
  details?: ReactNode;
  tip?: string;
  /** Between the title and the time. */
  children?: ReactNode;
  /** Makes room for the menu's button while the row is pointed at. */
  time: ReactNode;
  menuLabel: string;
  onOpen(): void;
  onMenu(place: MenuPlace): void;
}

/** A conversation in a list, with its menu by button, second mouse button and menu key. */
export function ManagedRow(props: ManagedRowProps) {
  const { management, origin, id, active, onMenu } = props;
  const isOwn = (target?: { id: string; origin: Origin }) => target?.id === id && target.origin === origin;
  const renaming = useStore(management, ({ rename }) => isOwn(rename?.target));
  const hasMenu = useStore(management, ({ menu }) => isOwn(menu));
  const [focused, setFocused] = useState(false);

  function askForMenu(event: MouseEvent<HTMLElement> | KeyboardEvent<HTMLElement>) {
    event.preventDefault();
    onMenu(menuPlace(event));
  }

  function openUnder({ currentTarget: opener }: MouseEvent<HTMLElement>) {
    const box = opener.getBoundingClientRect();
    onMenu({ x: opener.matches(':dir(rtl)') ? box.left : box.right, y: box.bottom + 2, align: 'end', opener });
  }

  return (
    <li
      className={classes('row managed', props.className)}
      data-session={id}
      aria-current={active || undefined}
      onFocus={() => setFocused(true)}
      onBlur={() => setFocused(false)}
      onContextMenu={askForMenu}
      onKeyDown={(event) =>
        (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) && askForMenu(event)
      }
    >
      {renaming ? (
        <RenameField management={management}>{props.details}</RenameField>
      ) : (
        <button
          type="button"
          className="hit fill"
          data-tip={props.tip}
          aria-current={active || undefined}
          tabIndex={props.tabStop || focused ? 0 : -1}
          onClick={props.onOpen}
        >
          {props.title}
          {props.details}
        </button>
      )}
      {props.children}
      <span className="swap">
        <span>{props.time}</span>
        <IconButton
          icon="more"
          label={`${props.menuLabel} · ${props.name}`}
          hint={props.menuLabel}
          aria-haspopup="menu"
          aria-expanded={hasMenu}
          tabIndex={focused ? 0 : -1}
          onClick={openUnder}
        />
      </span>
    </li>
  );
}
