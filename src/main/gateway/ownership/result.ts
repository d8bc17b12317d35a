import type { GatewayOwnershipCode } from '../../../shared/engine/gateway.ts';
import type { ProcessMark } from '../../processes/index.ts';

export interface GatewayOwnershipResult {
  /** This run may control the gateway; of a vacancy: it may start one. */
  controllable: boolean;
  code: GatewayOwnershipCode;
  pid?: number;
  /** Windows: the launcher of a gateway that an earlier run started. */
  inheritedLauncher?: ProcessMark;
}

export const refused = (code: GatewayOwnershipCode, pid?: number): GatewayOwnershipResult => ({
  controllable: false,
  code,
  ...(pid !== undefined && { pid }),
});
