/** The page for providers, saved models and side tasks. */
export { Providers, type ProvidersProps } from './page.tsx';
