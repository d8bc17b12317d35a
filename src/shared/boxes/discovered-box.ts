export type BoxModelState = 'ready' | 'switching' | 'unavailable';
export type BoxIpMode = 'dhcp' | 'static' | 'unknown';

/** One row of the list of boxes. A row with a `connectionError` did not prove itself, and can't be chosen. */
export interface DiscoveredBox {
  address: string;
  /** Best first. Like `previous` and `addressChanged`, missing where a typed address was probed. */
  addresses?: string[];
  serialNumber: string;
  siteName: string | null;
  ipMode: BoxIpMode;
  hardwareModel: string | null;
  consoleVersion: string;
  state: BoxModelState;
  connectionError?: 'unreachable' | 'incompatible' | 'identity-mismatch';
  /** The box that the data root remembers. */
  previous?: boolean;
  addressChanged?: boolean;
}
