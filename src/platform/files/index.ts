export { moveInPlace, moveWhenFree, readWhenFree } from './held.ts';
export { pause } from './pause.ts';
