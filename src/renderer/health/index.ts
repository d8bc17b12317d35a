/** What is wrong with a profile's configuration: the banner in its chats, and the page that mends it. */
export { ConfigHealthBanner } from './banner.tsx';
export { ConfigHealth } from './page.tsx';
export { createHealthPage } from './page-store.ts';
