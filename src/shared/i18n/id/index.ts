export { agentsId as agents } from './agents.ts';
export { errorsId as errors } from './errors.ts';
export { gatewayId as gateway } from './gateway.ts';
export { installId as install } from './install.ts';
export { officeId as office } from './office.ts';
export { settingsId as settings } from './settings.ts';
export { toolsId as tools } from './tools.ts';
