import { lazy } from 'react';

export const Schedules = lazy(async () => ({ default: (await import('./schedules.tsx')).Schedules }));
