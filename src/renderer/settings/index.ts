export { useAppearance } from './appearance.ts';
export { type CloseInterceptor, useSettingsCloseGuard } from './close-guard.ts';
export { ArtifactDistributionContext, useArtifactDistribution } from './distribution.ts';
export { SettingsModalProvider, type SettingsService, useSettingsModal } from './service.tsx';
