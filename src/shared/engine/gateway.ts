/** Why this run of the application may, or may not, control a profile's gateway. */
export type GatewayOwnershipCode =
  | 'owned'
  | 'legacy-adopted'
  | 'not-running'
  | 'pid-record-invalid'
  | 'home-mismatch'
  | 'profile-mismatch'
  | 'probe-timeout'
  | 'pid-reused'
  | 'port-owner-mismatch'
  | 'ownership-drift'
  | 'owner-unknown'
  | 'owner-alive'
  | 'adoption-race';

/** The error of a start that nobody is let wait for any longer. It goes on. */
export const GATEWAY_STILL_STARTING = 'gateway-still-starting';

export interface GatewayStartResult {
  /** The gateway runs, and this application controls it. */
  success: boolean;
  /** Some gateway is believed to run for the profile. */
  running: boolean;
  alreadyRunning?: boolean;
  code?: GatewayOwnershipCode | 'health-timeout';
  error?: string;
  /** There once a process was to be started. */
  logPath?: string;
}
