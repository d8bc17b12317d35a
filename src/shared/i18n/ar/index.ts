export { errorsAr as errors } from './errors.ts';
export { memoryAr as memory } from './memory.ts';
export { navigationAr as navigation } from './navigation.ts';
export { officeAr as office } from './office.ts';
export { setupAr as setup } from './setup.ts';
export { skillsAr as skills } from './skills.ts';
export { welcomeAr as welcome } from './welcome.ts';
