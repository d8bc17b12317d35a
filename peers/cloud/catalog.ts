/** As it is sent: a trial may make its rows as wrong as it needs them. */
export interface Catalog {
  version: string;
  models: Record<string, unknown>[];
}

/** Its default is not the model that the application ships with, so that one can tell which of the two has chosen. */
export const firstCatalog = (): Catalog => ({
  version: '1',
  models: [
    {
      name: 'DeepSeek V4 Flash',
      provider: 'deepseek',
      model: 'deepseek-v4-flash',
      supportsVision: false,
      isDefault: true,
    },
    {
      name: 'DeepSeek V4 Flash Vision',
      provider: 'deepseek',
      model: 'deepseek-v4-flash-vision-exp',
      supportsVision: true,
    },
    { name: 'DeepSeek V4 Pro', provider: 'deepseek', model: 'deepseek-v4-pro', supportsVision: false },
    { name: 'GLM 5', provider: 'zai', model: 'glm-5', supportsVision: false, badge: 'New' },
  ],
});
