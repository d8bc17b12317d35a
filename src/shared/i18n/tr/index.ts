export { errorsTr as errors } from './errors.ts';
export { extensionsTr as extensions } from './extensions.ts';
export { installTr as install } from './install.ts';
export { officeTr as office } from './office.ts';
export { plazaTr as plaza } from './plaza.ts';
