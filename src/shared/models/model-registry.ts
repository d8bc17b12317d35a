export interface RegistryModel {
  /** The model's id. */
  name: string;
  label?: string;
  description?: string;
}

export interface RegistryModelProvider {
  id: string;
  name: string;
  apiBase?: string;
  models: RegistryModel[];
}

/** The public registry's list of models. After a failure it has no providers, and an `error`. */
export interface ModelRegistry {
  schemaVersion?: string | number;
  generated?: string;
  providerCount?: number;
  modelCount?: number;
  /** As the registry's authors wrote them: nobody has checked their form. */
  providers: RegistryModelProvider[];
  error?: string;
}
