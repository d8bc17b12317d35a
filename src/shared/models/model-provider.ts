/** A provider of models, as the catalog describes it. */
export interface ModelProvider {
  /** What a route calls it. */
  id: string;
  /** Further ids of the same service, which stored routes may hold. */
  otherIds?: readonly string[];
  /** Ids whose routes may go without the address: the engine completes them. */
  engineIds?: readonly string[];
  /** A key of the texts, or the name itself. Without one it can't be chosen. */
  name?: string;
  /** Where it is reached. */
  address?: string;
  /** The `.env` key of its credential. */
  envKey?: string;
  /** A route that names no more than the id may have another key. */
  idTellsNoKey?: true;
  /** The domains whose servers take the key. */
  domains?: readonly string[];
  /** What an address of it leads to when it is typed: this provider, or a server of the user's own. */
  recognisedAs?: 'itself' | 'server';
  /** Its new routes name the address: the engine's own may be that of the vendor's other service. */
  namesAddress?: true;
  /** Its place among the chips of the route editor. */
  chip?: number;
  /** The screens offer it. The others are for routes and keys that are there already. */
  offered?: true;
  /** It speaks OpenAI's protocol, and the user may change its address. */
  compatible?: true;
  /** The engine also tries the general keys for it. */
  generalKeys?: true;
  /** A server that is one press away; "local" on the user's own machine. */
  preset?: 'local' | 'remote';
  /** It doesn't tell its models. */
  listsNoModels?: true;
  /** Keys of the texts at the field of its key. Where the label has no text, the provider's name stands. */
  keyCard?: { label: string; hint: string };
  /** The engine signs in to it by itself, so that it needs no key. */
  signIn?: {
    /** What the card says on which the user signs in; without it there is no card. */
    desc?: string;
    /** For when the engine has no list to give. */
    models?: readonly string[];
  };
}
