import type { DiscoveredBox } from '../../../shared/boxes/discovered-box.ts';
import type { BoxMcpRow, BoxSnapshot, WithdrawalItem } from '../../../shared/boxes/snapshot.ts';
import type { DeviceBox } from '../../box-manifest/index.ts';
import type { Artifact } from '../distribution.ts';
import type { ManagedConfigSession, SessionStatus } from '../session/types.ts';
import type { ModelOffer } from '../store/candidate.ts';

type SyncProgress = 'discovering' | 'reading' | 'applying' | 'preparing';

/** What the callbacks are handed is theirs to keep: the run never changes it afterwards. */
export interface BoxSyncRequest {
  artifact: Artifact;
  /** Whether the engine runs on this machine. */
  local: boolean;
  identityRoot: string;
  profileDir: string;
  pythonPath: string;
  session: Pick<ManagedConfigSession, 'signal' | 'apply' | 'rememberBox'>;
  current: () => boolean;
  /** The user's cancel. */
  signal?: AbortSignal;
  /** The longest that it waits for a package, or for a skill. */
  patienceMs?: number;
  /** Lists the boxes and applies nothing. */
  discoverOnly?: boolean;
  /** Without it, the box that the data root remembers. */
  address?: string;
  expectedSerial?: string;
  onProgress?: (progress: SyncProgress) => void;
  onDiscovered?: (rows: DiscoveredBox[]) => void;
  onMcpProgress?: (serial: string, rows: BoxMcpRow[]) => void;
  /** The models stand in the profile; services and skills follow. */
  onModelsReady?: (ready: { status: SessionStatus; snapshot: BoxSnapshot }) => void;
}

export interface BoxSyncResult {
  /** "failed" with a snapshot: a part of the box is in place, and the snapshot says which. */
  status: SessionStatus | 'not-connected' | 'discovered' | 'address-updated';
  code?: string;
  discoveredBoxes?: DiscoveredBox[];
  snapshot?: BoxSnapshot;
  /** With "address-updated". */
  remembered?: DeviceBox;
  withdrawals?: WithdrawalItem[];
  /** Packages or skills were put off: another run goes on with them once this has settled. */
  unfinished?: Promise<unknown>;
  /** For the other profiles. */
  offer?: ModelOffer;
}
