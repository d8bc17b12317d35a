export interface DesktopInstance {
  pid: number;
  /** In hundredths of a second since 1970, as every start of a process is told. */
  startTime: number;
}

export type InventoryCause =
  'exclusive' | 'other-desktop-alive' | 'budget-exhausted' | 'query-failed' | 'invalid-output' | 'identity-unavailable';

export interface DesktopInventoryResult {
  /** Null when the inventory is not complete; nobody may take that for "no other instance". */
  instances: DesktopInstance[] | null;
  cause: InventoryCause;
}

export type InventoryStage = 'pre' | 'query' | 'decode' | 'rows';
export type InventoryTransport = 'none' | 'wmic' | 'cscript' | 'wmic-cscript' | 'ps';

/** How long an inventory took, and where; in whole milliseconds. */
export interface InventoryObservation {
  cause: InventoryCause;
  transport: InventoryTransport;
  stage: InventoryStage;
  preMs: number;
  queryMs: number;
  decodeMs: number;
  rowsMs: number;
  elapsedMs: number;
}

/** Shared by several inventories: each takes its time from it. */
export interface InventoryBudget {
  remainingMs: number;
  onObservation?(observation: InventoryObservation): void;
}

/** What the inventory needs to know of the machine and of this application; a test gives its own. */
export interface InventoryMachine {
  platform: NodeJS.Platform;
  pid: number;
  executable: string;
  /** The process file system. */
  proc: string;
  systemRoot: string;
  /** The Windows script that lists processes; null when it isn't there. */
  script: string | null;
  exists(path: string): boolean;
  realpath(path: string): string;
  spawn(command: string, args: string[], timeoutMs: number): Promise<{ status: number | null; stdout: Buffer }>;
}
