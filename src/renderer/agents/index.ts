/** The profiles, which the interface calls agents: their page and their editor. */
import { lazy } from 'react';

export const Agents = lazy(() => import('./agents.tsx'));
export { ProfileModalProvider, useProfileModal } from './editor/service.tsx';
export { switchEngineTo } from './refusals.ts';
