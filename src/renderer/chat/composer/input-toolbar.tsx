import {
  type MouseEvent,
  type ReactNode,
  useContext,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useI18n } from '../../i18n/index.ts';
import { AfterChoiceContext, IconButton, moveFocus } from '../../ui/index.ts';
import { lacksRoomAbove, measureLayout, type ToolbarLayout } from './toolbar-layout.ts';

interface InputToolbarProps {
  attachment: ReactNode;
  model: ReactNode;
  /** Folded away where room is short; stays mounted all the while. */
  secondary: ReactNode;
  actions: ReactNode;
}

/** What a control of the group opens lies elsewhere in the page, yet belongs to the toolbar. */
const OPENED = '.menu, .dialog';

/** The controls under the text field. Whatever the layout does, the focus keeps its place. */
export function InputToolbar({ attachment, model, secondary, actions }: InputToolbarProps) {
  const { t } = useI18n();
  const groupId = useId();
  const [layout, setLayout] = useState<ToolbarLayout>('wide');
  const [panel, setPanel] = useState<'closed' | 'above' | 'inline'>('closed');
  const toolbar = useRef<HTMLDivElement>(null);
  const group = useRef<HTMLDivElement>(null);
  const more = useRef<HTMLButtonElement>(null);
  const goOnTyping = useContext(AfterChoiceContext);
  const openedByMouse = useRef(false);
  const naturalWidth = useRef(0);
  /** What had the focus when the layout last changed. */
  const focused = useRef<HTMLElement | null>(null);
  const compact = layout !== 'wide';
  const open = panel !== 'closed';

  const measure = useEffectEvent(() => {
    if (!toolbar.current || !group.current) return;
    if (!open) naturalWidth.current = group.current.scrollWidth;
    const next = measureLayout(toolbar.current, naturalWidth.current) ?? layout;
    if (open)
      setPanel(next === 'wide' ? 'closed' : lacksRoomAbove(toolbar.current, group.current) ? 'inline' : 'above');
    if (next === layout) return;
    focused.current = toolbar.current.querySelector<HTMLElement>(':focus');
    setLayout(next);
  });

  // Before the measuring below, so that it sees the layout that the measuring has asked for.
  useLayoutEffect(() => {
    const had = focused.current;
    if (!had) return;
    focused.current = null;
    if (had.isConnected || document.activeElement === document.body) heirOf(had)?.focus({ preventScroll: true });
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: opening is a reason to measure.
  useLayoutEffect(() => {
    measure();
    const sizes = new ResizeObserver(() => measure());
    for (const part of [toolbar.current?.closest('.chat'), toolbar.current, ...(toolbar.current?.children ?? [])]) {
      if (part) sizes.observe(part);
    }
    return () => sizes.disconnect();
  }, [open]);

  function heirOf(had: HTMLElement): HTMLElement | null | undefined {
    if (!had.isConnected) return compact ? more.current : undefined;
    if (had === more.current && !compact) return toolbar.current?.querySelector<HTMLElement>('.attach button');
    return compact && !open && group.current?.contains(had) ? more.current : had;
  }

  function close(takeFocus: boolean) {
    setPanel('closed');
    if (takeFocus) moveFocus(more.current);
  }

  const closeAfterChoice = useEffectEvent(() => close(true));
  useEffect(() => {
    if (!open || !group.current) return;
    moveFocus(group.current.querySelector<HTMLElement>('button:not(:disabled)'));
    const onPress = ({ target }: PointerEvent) => {
      if (target instanceof Element && !toolbar.current?.contains(target) && !target.closest(OPENED))
        setPanel('closed');
    };
    // A control's own menu has closed: the choice is made.
    const menus = new MutationObserver(
      () => group.current?.querySelector('[aria-expanded="true"]') || closeAfterChoice(),
    );
    menus.observe(group.current, { subtree: true, attributeFilter: ['aria-expanded'] });
    document.addEventListener('pointerdown', onPress);
    return () => {
      menus.disconnect();
      document.removeEventListener('pointerdown', onPress);
    };
  }, [open]);

  function onClick({ target, currentTarget, detail }: MouseEvent) {
    const button = (target as Element).closest('button');
    if (!button || !currentTarget.contains(button)) return;
    const opensMore = button === more.current ? !open : button.matches('[aria-haspopup]');
    if (opensMore) return;
    if (open && group.current?.contains(button)) close(button === document.activeElement);
    // Keys stay with the button that they pressed.
    if (detail > 0) goOnTyping?.();
  }

  const slots = [
    <div key="attach" className="attach">
      {attachment}
    </div>,
    <div key="model" className="model">
      {model}
    </div>,
  ];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only hears what its controls let through.
    <div
      ref={toolbar}
      className="input-toolbar"
      data-layout={layout}
      data-panel={panel}
      onClick={onClick}
      onKeyDown={(event) => {
        if (!open || event.key !== 'Escape') return;
        event.stopPropagation();
        close(true);
        if (openedByMouse.current) goOnTyping?.();
      }}
      onBlur={({ relatedTarget: to }) => {
        if (open && to && to !== more.current && !group.current?.contains(to) && !to.closest(OPENED)) close(false);
      }}
    >
      {layout === 'narrow' ? slots.toReversed() : slots}
      <IconButton
        ref={more}
        icon="more"
        className="unfold"
        label={t('chat.moreActions')}
        hidden={!compact || !secondary}
        aria-expanded={open}
        aria-controls={groupId}
        onClick={({ detail }) => {
          openedByMouse.current = detail > 0;
          setPanel(open ? 'closed' : 'above');
        }}
      />
      {/* biome-ignore lint/a11y/useSemanticElements: it is no part of a form. */}
      <div
        ref={group}
        id={groupId}
        className="secondary"
        role="group"
        aria-label={t('chat.moreActions')}
        inert={compact && !open}
      >
        {secondary}
      </div>
      <div className="actions">{actions}</div>
    </div>
  );
}
