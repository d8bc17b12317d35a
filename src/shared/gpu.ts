export type GpuPreference = 'auto' | 'off';
export type GpuOffCause = 'crash' | 'environment' | 'preference';

export interface GpuStatus {
  /** Why this run has no hardware acceleration; null when it has. */
  offBecause: GpuOffCause | null;
  /** For the next start. */
  preference: GpuPreference;
}
