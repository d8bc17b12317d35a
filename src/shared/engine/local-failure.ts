/** A chat could not get at the engine on this machine. */
export interface LocalBackendFailure {
  profileId: string;
  logPath?: string;
  reason?: string;
  /** The start itself failed; it was not refused or overtaken. */
  actualStartupFailure?: boolean;
  /** The path of the damaged store that it failed on. */
  ruinedStore?: string;
}
