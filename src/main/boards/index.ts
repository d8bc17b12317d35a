/**
 * Task boards. The engine owns them, and offers them only on its command line.
 *
 * - The workers of one dispatch get only credentials that all of them share.
 * - Texts go into a command behind `=` or `--`, or it would take them for options.
 */
export { boardHandlers, boardsWith, stopTasksOf } from './handlers.ts';
