/** What an agent remembers, what it knows of its user, and who it is. */
export { Memory } from './page.tsx';
