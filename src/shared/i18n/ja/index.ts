export { errorsJa as errors } from './errors.ts';
export { installJa as install } from './install.ts';
export { modelsJa as models } from './models.ts';
export { officeJa as office } from './office.ts';
export { sessionsJa as sessions } from './sessions.ts';
export { soulJa as soul } from './soul.ts';
