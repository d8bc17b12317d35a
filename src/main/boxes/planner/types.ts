import type { ManagedBinding } from '../../box-manifest/index.ts';
import type { Artifact } from '../distribution.ts';
import type { RawHello } from '../wire/hello.ts';
import type { BoxMcpPackage } from '../wire/mcp-servers.ts';

export type SecretOwner = NonNullable<ManagedBinding['secrets']>[number];

/** The code of what waits for the user's yes. */
export const CONSENT_NEEDED = 'consent-needed';

/** A service that must be left as it is, and why. */
export interface McpDeferral {
  name: string;
  code: string;
}

/** A package that lies verified in the cache, and whose modules the engine's Python has. */
export interface PreparedMcpPackage {
  boxSerialNumber: string;
  name: string;
  package: BoxMcpPackage & { verified: boolean };
  pythonPath: string;
  packageDir: string;
  imported: string[];
}

/** What a synchronisation has read and prepared. */
export interface Publication {
  /** Without the key `mcpServers`, no service is touched. */
  hello: RawHello;
  /** Another box takes over only once its skill manifest has been read too. */
  switchEvidence?: { boxSerialNumber: string; skillManifestValidated: boolean };
  deferredMcp?: McpDeferral[];
  /** The models, by their group keys, that wait for the user's yes. */
  waitingModels?: (string | null)[];
  prepared?: PreparedMcpPackage[];
  skillDirectory?: string;
}

export interface PlannerInput extends Publication, Artifact {
  configYaml: string;
  manifest: ManagedBinding;
  /** The variables whose values stand in `.env`. */
  readySecrets?: string[];
}

/** An entry that the plan leaves as it was, under its key in `config.yaml`. */
export interface PlanIssue {
  kind: 'model' | 'mcp';
  key: string;
  code: string;
}

export type PendingService =
  { name: string; kind: 'secrets'; variables: string[]; revision?: string } | { name: string; kind: 'package-runtime' };

export interface ManagedPlan {
  /** "planned" also with issues or pending services. Otherwise text and binding are those that came in. */
  status: 'planned' | 'blocked' | 'disabled';
  configYaml: string;
  manifest: ManagedBinding;
  issues: PlanIssue[];
  pending: PendingService[];
}
