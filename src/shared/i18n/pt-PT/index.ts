export { agentsPtPt as agents } from './agents.ts';
export { errorsPtPt as errors } from './errors.ts';
export { gatewayPtPt as gateway } from './gateway.ts';
export { installPtPt as install } from './install.ts';
export { officePtPt as office } from './office.ts';
export { settingsPtPt as settings } from './settings.ts';
