/**
 * One chat at work: what the user does to it, and what it tells the others.
 *
 * - Who is at work, `reservation.ts` alone tells the main process.
 * - What a page was at when it died, the next one follows as it would after a lost line.
 */
export { Chat } from './chat.tsx';
