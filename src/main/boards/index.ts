/** Task boards. The engine owns them, and offers them only on its command line. */
export { boardHandlers, boardsWith, stopTasksOf } from './handlers.ts';
