const DEFAULT_COALESCE_WINDOW_MS = 1200;

/** Gathers what follows closely, and hands it on together; nothing where no item came of it. */
export function createSegmentCoalescer<Item>(onFlush: (items: Item[]) => void, windowMs = DEFAULT_COALESCE_WINDOW_MS) {
  const items: Item[] = [];
  let holds = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function flush(): void {
    clearTimeout(timer);
    onFlush(items.splice(0));
  }
  return {
    /** An item is in the making: the window stays open until it has come, or failed to. */
    hold(): void {
      holds += 1;
      clearTimeout(timer);
    },
    /** Ends one hold, with its item if it brought one. */
    push(item?: Item): void {
      if (item !== undefined) items.push(item);
      holds = Math.max(0, holds - 1);
      clearTimeout(timer);
      if (holds === 0) timer = setTimeout(flush, windowMs);
    },
    /** Hands on at once what has come. */
    flush,
  };
}
