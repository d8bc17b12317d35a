export { Schedules } from './schedules.tsx';
