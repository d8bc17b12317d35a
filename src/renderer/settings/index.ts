/**
 * The window of settings, with a pane for each section.
 *
 * - What a pane holds lives in its store (`settings-data.ts`) as long as the window does.
 */
export type { AccountSections } from './account-sections.ts';
export { BoxUnreadDot, useBoxUnread } from './box/unread.tsx';
export { useSettingsCloseGuard } from './close-guard.ts';
export { DesktopUpdateRow } from './desktop-update/sidebar-row.tsx';
export { ArtifactDistributionContext, useArtifactDistribution } from './distribution.ts';
export { LanguageSelect } from './language-select.tsx';
export { PaneHeading } from './pane-heading.tsx';
export { useReasoningDisplay } from './reasoning-display.ts';
export { SettingsModalProvider, useRequestedAccountView, useSettingsModal } from './service.tsx';
