import type { InventoryCause, InventoryObservation, InventoryStage, InventoryTransport } from './types.ts';

export type InventoryTimer = ReturnType<typeof inventoryTimer>;

/** Notes how long an inventory spends in each of its stages. */
export function inventoryTimer(start: number, now = () => performance.now()) {
  const spent: Record<InventoryStage, number> = { pre: 0, query: 0, decode: 0, rows: 0 };
  let stage: InventoryStage = 'pre';
  let transport: InventoryTransport = 'none';
  let mark = start;

  function enter(next: InventoryStage): void {
    const time = now();
    spent[stage] += time - mark;
    mark = time;
    stage = next;
  }

  return {
    enter,
    transport(used: InventoryTransport): void {
      transport = used === 'cscript' && transport === 'wmic' ? 'wmic-cscript' : used;
    },
    finish(cause: InventoryCause): InventoryObservation {
      enter(stage);
      return {
        cause,
        transport,
        stage,
        preMs: whole(spent.pre),
        queryMs: whole(spent.query),
        decodeMs: whole(spent.decode),
        rowsMs: whole(spent.rows),
        elapsedMs: whole(mark - start),
      };
    },
  };
}

const whole = (ms: number) => (Number.isFinite(ms) ? Math.max(0, Math.round(ms)) : 0);
