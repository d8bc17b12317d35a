export { Kanban } from './kanban.tsx';
