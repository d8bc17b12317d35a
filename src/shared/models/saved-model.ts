import type { CheckedRoute, ModelApiMode, ModelRoute } from './model-route.ts';

/** The provider account of a profile that holds a saved model's context window. */
export interface ContextWindowAccount {
  profile: string;
  provider: string;
  apiMode: string;
}

/** A model route that the user or the application has saved. Fields that this version doesn't know stay in the file. */
export interface SavedModel extends CheckedRoute {
  id: string;
  name: string;
  contextLength?: number;
  /** Absent while nobody knows whether the model takes images. */
  supportsVision?: boolean;
  /** The managed relay through which this row is served. */
  managedEndpoint?: string;
  contextWindowAccounts?: ContextWindowAccount[];
  /** Its server, "custom:NAME", gets no key but one that was typed for it. */
  keyless?: true;
  badge?: string;
  description?: string;
  promotionText?: string;
  createdAt: number;
  [other: string]: unknown;
}

/** The row that stands for an SSH engine's default model while that isn't saved. */
export const UNSAVED_DEFAULT_ID = 'remote:active:default';

/** A provider account of `config.yaml` that can hold a saved model's context window. */
export interface ContextAccountChoice {
  /** "custom:" and the account's name. */
  provider: string;
  label: string;
  apiMode: ModelApiMode;
}

/** A saved model as the pickers get it, with what is never stored. */
export interface ListedModel extends SavedModel {
  linkedContextAccount?: ContextAccountChoice;
  /** Where in `.env` the profile keeps the key of this row's server. */
  keyVariable?: string;
  /** Published by a box on the network: it can be neither changed nor removed. */
  boxReadOnly?: true;
  boxSource?: { serialNumber: string; groupKey: string | null; siteName?: string; displayName?: string };
  /** False for a managed model that the catalogue has withdrawn. */
  catalogAvailable?: boolean;
  managedCatalogCurrent?: true;
  health?: 'outage' | 'available';
  healthMessage?: string;
  /** Has the name of a managed model, but can't be proved to be one. */
  managedSourceUnverified?: true;
  suggestedManagedRecordIds?: string[];
}

/** What an editor may change of a saved model. Null takes the vision flag away. */
export interface SavedModelFields extends Partial<CheckedRoute> {
  name?: string;
  supportsVision?: boolean | null;
}

/** The same with each field named, so that whoever hands them on leaves none out unnoticed. */
export type AllSavedModelFields = { [Name in keyof Required<SavedModelFields>]: SavedModelFields[Name] };

export type ContextAccountQuery = { id: string } | { route: ModelRoute };

/** What can be done about a saved model whose endpoint several accounts share. */
export interface ContextAccountOffer {
  /** The one saved model that can be linked. */
  rowId?: string;
  /** The accounts that it can be linked to. */
  choices: ContextAccountChoice[];
  /** The accounts under which the picker offers the model already. */
  menuProviders: string[];
  /** Good for one attempt to link; only for a query by id. */
  token?: string;
}
