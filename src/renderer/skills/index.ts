/** The tabs "Skills" and "Bundles". */
import { lazy } from 'react';

export const Discover = lazy(() => import('./discover.tsx'));
