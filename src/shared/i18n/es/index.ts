export { installEs as install } from './install.ts';
export { navigationEs as navigation } from './navigation.ts';
export { officeEs as office } from './office.ts';
