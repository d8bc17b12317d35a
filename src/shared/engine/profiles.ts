/** One row of the list of profiles, which the interface calls agents. */
export interface ProfileSummary {
  id: string;
  name: string;
  isDefault: boolean;
  isActive: boolean;
  model?: string;
  provider?: string;
  skillCount: number;
  gatewayRunning: boolean;
  color?: string;
  avatar?: string;
}
