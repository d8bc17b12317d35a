export {
  moveInPlace,
  moveWhenFree,
  openWhenFree,
  readWhenFree,
  removeWhenFree,
  textWhenFree,
  whenFree,
} from './held.ts';
export { pause } from './pause.ts';
