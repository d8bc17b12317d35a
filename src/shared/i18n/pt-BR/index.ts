export { agentsPt as agents } from './agents.ts';
export { errorsPt as errors } from './errors.ts';
export { installPt as install } from './install.ts';
export { officePt as office } from './office.ts';
export { setupPt as setup } from './setup.ts';
