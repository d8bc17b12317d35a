export { errorsPl as errors } from './errors.ts';
export { installPl as install } from './install.ts';
export { navigationPl as navigation } from './navigation.ts';
export { officePl as office } from './office.ts';
