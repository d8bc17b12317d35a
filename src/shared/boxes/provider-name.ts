/** Whether a provider has the name of a box's row in `custom_providers`. Its address stands there, and changes with the box. */
export const isBoxProviderName = (provider: string) => /^(?:custom:)?quorvel-box(?:-|$)/.test(provider.trim());
