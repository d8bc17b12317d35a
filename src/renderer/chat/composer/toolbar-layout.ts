/** "compact" folds the secondary controls behind a button; "narrow" also puts the model first. */
export type ToolbarLayout = 'wide' | 'compact' | 'narrow';

const NARROW_BELOW = 420;
const COMPACT_BELOW = 720;
/** A longer name of a model is cut. */
const WIDEST_MODEL = 240;
const AIR = 24;

/** The layout that the toolbar has room for; nothing while it has no size. `secondary` is that group in one row. */
export function measureLayout(toolbar: HTMLElement, secondary: number): ToolbarLayout | undefined {
  const box = toolbar.parentElement?.offsetWidth ?? 0;
  if (box <= 0) return undefined;
  if (box < NARROW_BELOW) return 'narrow';
  const width = (part: string) => toolbar.querySelector(`:scope > .${part}`)?.scrollWidth ?? 0;
  const needed = width('attach') + Math.min(WIDEST_MODEL, width('model')) + secondary + width('actions') + AIR;
  return box < COMPACT_BELOW || needed > toolbar.clientWidth ? 'compact' : 'wide';
}

/** Whether the open group is higher than the room between the text field and the top of its chat. */
export function lacksRoomAbove(toolbar: HTMLElement, group: HTMLElement): boolean {
  const ceiling = Math.max(12, toolbar.closest('.chat')?.getBoundingClientRect().top ?? 0);
  return group.scrollHeight > (toolbar.parentElement?.getBoundingClientRect().top ?? 0) - ceiling - 8;
}
