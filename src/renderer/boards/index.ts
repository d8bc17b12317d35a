import { lazy } from 'react';

export const Kanban = lazy(async () => ({ default: (await import('./kanban.tsx')).Kanban }));
