/** Methods whose name isn't the channel's words in camel case. */
const methodNames = {
  'adopt-quorvel-home': 'adoptOstrelHome',
  'backend-self-check': 'getBackendSelfCheck',
  'bundle-detail': 'getBundleDetail',
  'bundle-install': 'installBundle',
  'bundle-list': 'listInstalledBundles',
  'bundle-pick': 'pickBundleFile',
  'bundle-uninstall': 'uninstallBundle',
  'bundle-validate': 'validateBundle',
  'chat-activity-begin': 'beginChatActivity',
  'chat-activity-end': 'endChatActivity',
  'check-openclaw': 'checkOpenClaw',
  'clarify-respond': 'respondClarify',
  'desktop-first-submit-proof': 'issueDesktopFirstSubmitProof',
  'get-quorvel-home': 'getOstrelHome',
  'get-quorvel-version': 'getOstrelVersion',
  'inspect-attachment-path': 'inspectAttachmentFile',
  'intranet-allow': 'allowIntranet',
  'intranet-cancel': 'cancelIntranetSync',
  'intranet-disconnect': 'disconnectIntranet',
  'intranet-discover': 'discoverIntranet',
  'intranet-download': 'openIntranetDownload',
  'intranet-model-request-begin': 'beginIntranetModelRequest',
  'intranet-model-request-end': 'endIntranetModelRequest',
  'intranet-skill-copy': 'copyIntranetSkill',
  'intranet-status': 'getIntranetStatus',
  'intranet-sync': 'syncIntranet',
  'oauth-login-cancel': 'cancelOAuthLogin',
  'pairing-approve': 'approvePairing',
  'pairing-list': 'listPendingPairings',
  'pairing-list-approved': 'listApprovedPairings',
  'pairing-revoke': 'revokePairing',
  'plaza-catalog': 'getPlazaCatalog',
  'plaza-install': 'installFromPlaza',
  'refresh-quorvel-version': 'refreshOstrelVersion',
  'registry-detail': 'fetchRegistryDetail',
  'registry-fetch': 'fetchRegistry',
  'registry-fetch-models': 'fetchModelRegistry',
  'registry-install': 'installRegistryItem',
  'registry-list-installed': 'listInstalledRegistry',
  'run-quorvel-backup': 'runOstrelBackup',
  'run-quorvel-doctor': 'runOstrelDoctor',
  'run-quorvel-dump': 'runOstrelDump',
  'run-quorvel-import': 'runOstrelImport',
  'run-quorvel-update': 'runOstrelUpdate',
  'skill-catalog': 'getSkillCatalog',
  'skill-import': 'importLocalSkill',
  'skill-pick': 'pickLocalSkill',
  'validate-quorvel-home': 'validateOstrelHome',
  'weixin-qr-cancel': 'cancelWeixinQrLogin',
  'weixin-qr-start': 'startWeixinQrLogin',
} as const;

/**
 * Does in types what `methodName` does at run time, and the two have to agree. It splits at the
 * first hyphen and goes on with both halves, since the first may still hold a colon:
 * "org:accept-invitation" gives "org:accept" and "invitation", then "orgAccept" and "Invitation",
 * joined as "orgAcceptInvitation". The colon branch is reached only without hyphens, so the part
 * before its first colon needs no further splitting.
 */
type Camel<Name extends string> = Name extends `${infer First}-${infer Rest}`
  ? `${Camel<First>}${Capitalize<Camel<Rest>>}`
  : Name extends `${infer First}:${infer Rest}`
    ? `${First}${Capitalize<Camel<Rest>>}`
    : Name;

/** The bridge's method for a request channel. */
export type MethodName<Channel extends string> = Channel extends keyof typeof methodNames
  ? (typeof methodNames)[Channel]
  : Camel<Channel>;

/**
 * Finds the method's name for a channel, with the table of exceptions going before the general
 * rule. Thus "weixin-qr-start" becomes "startWeixinQrLogin" and not "weixinQrStart".
 */
export function methodName(channel: string): string {
  // The cast lets any string be looked up; a channel without an entry gives undefined, which leads
  // to the rule below.
  const exception = (methodNames as Record<string, string>)[channel];
  // Each hyphen or colon is replaced together with the character after it, by that character in
  // upper case: in "verify-install", "-i" becomes "I".
  return exception ?? channel.replace(/[-:](.)/g, (_, letter: string) => letter.toUpperCase());
}
