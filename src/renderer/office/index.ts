import { lazy } from 'react';

export const Office = lazy(async () => ({ default: (await import('./office.tsx')).Office }));
