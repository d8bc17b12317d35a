/** The provider account of a profile that holds a saved model's context window. */
export interface ContextWindowAccount {
  profile: string;
  provider: string;
  apiMode: string;
}

/** A model route that the user or the application has saved. Fields that this version doesn't know stay in the file. */
export interface SavedModel {
  id: string;
  name: string;
  provider: string;
  model: string;
  /** Empty for the provider's own endpoint. */
  baseUrl: string;
  /** Present only when the route names its API mode; the empty text means "explicitly automatic". */
  apiMode?: string;
  contextLength?: number;
  /** Absent while nobody knows whether the model takes images. */
  supportsVision?: boolean;
  /** The managed relay through which this row is served. */
  managedEndpoint?: string;
  contextWindowAccounts?: ContextWindowAccount[];
  badge?: string;
  description?: string;
  promotionText?: string;
  createdAt: number;
  [other: string]: unknown;
}
