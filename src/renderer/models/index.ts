/** The page for providers, saved models and side tasks. */
export { Providers } from './page.tsx';
