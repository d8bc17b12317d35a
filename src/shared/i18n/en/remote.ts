/*
 * Collects the English texts for an engine on another machine, reached by its address or over SSH:
 * why a connection or request failed, what a connection check found, and what can't be done from
 * here. The imported union of failure codes ties the failures group to the code that raises them.
 * Being a type-only import, it is erased on compilation and adds no runtime dependency to the
 * texts.
 */
import type { RemoteFailureCode } from '../../engine/remote-failure.ts';

/**
 * The satisfies clause makes the compiler reject failures when a RemoteFailureCode has no text or
 * when a key isn't such a code, so a code and its sentence must be added or removed together. The
 * other groups have no such check. Three codes, key-missing, key-refused and
 * dashboard-wants-sign-in, recur under findings with other wording, so the group decides which
 * sentence appears. Units differ too: timeout takes milliseconds, so 5000 reads “after 5000ms”,
 * while ssh.noAnswer takes seconds, and 5000 there would read “5000 seconds”. The limits of 10000
 * rows and 100 pages are fixed text, not slots.
 */
export const remoteEn = {
  sshHistoryUnavailable:
    'The SSH host can’t be reached, or its conversations can’t be read. Check the connection settings.',
  proxySilent: 'The proxy {{proxy}} doesn’t answer, so {{host}} can’t be reached. Check the proxy in the settings.',
  failures: {
    'url-missing': 'Remote Quorvel dashboard URL is not configured.',
    'url-invalid': 'The remote address must begin with http:// or https://.',
    'key-missing': 'Remote Quorvel API key is not configured.',
    'key-refused': 'The remote Quorvel refused the API key. Check the key in the connection settings.',
    unreachable: 'The remote Quorvel at {{host}} can’t be reached ({{reason}}).',
    timeout: 'Timed out connecting to remote Quorvel dashboard after {{ms}}ms',
    redirected: 'The server at {{host}} points to another address. Enter that address itself.',
    rejected: 'The remote Quorvel refused the request ({{status}}: {{text}}).',
    'too-large': 'The remote Quorvel’s reply is too large to be read.',
    'not-an-engine': 'A server answers at {{host}}, but it isn’t Quorvel. Check the address and the port.',
    'unknown-profile': 'The remote Quorvel has no profile “{{profile}}”. Choose another, or create it there.',
    'connection-changed': 'The connection was changed meanwhile. Try again.',
    'dashboard-disabled': 'Remote dashboard transport is disabled in Settings.',
    'dashboard-unconfigured': 'Remote dashboard transport needs a valid dashboard URL and session token.',
    'dashboard-wants-sign-in':
      'Remote dashboard requires OAuth browser authentication. Token-based remote dashboard is supported now; OAuth ticket flow is not wired in Quorvel yet.',
    'dashboard-no-socket': 'Quorvel dashboard chat WebSocket is unavailable ({{reason}})',
    'tunnel-chat-disabled': 'SSH dashboard transport is disabled in Settings.',
    'gateway-awaits-restart':
      'The gateway on the SSH host must be restarted once before it can carry this chat. Try again when nothing runs there, and Quorvel restarts it; or restart it yourself.',
    'ssh-unconfigured': 'SSH dashboard transport needs a configured host and username.',
    'ssh-missing': 'The program “ssh” was not found on this computer. Install the OpenSSH client.',
    'ssh-bad-login':
      'The SSH host, port or username can’t be used. A name must not begin with “-” or hold blanks or quotes.',
    'ssh-host-key-changed':
      'The host key of {{host}} is not the one it had before. If you know why, remove the old one from known_hosts.',
    'ssh-login-refused': '{{host}} refused the login. Check the username and the key; no password can be asked for.',
    'ssh-failed': 'A command on the SSH host failed: {{reason}}',
    'ssh-no-python': 'The login works, but “python3” was not found on {{host}}. Install it there.',
    'ssh-port-foreign':
      'Another user of the SSH host listens on port {{port}}, so nothing was sent there. Give the gateway another port and restart it.',
    'ssh-no-engine':
      'The login works, but no engine was found on {{host}}. Install it there, or put a launcher at ~/.config/ostrel-desktop/remote-ostrel.',
    'ssh-profile-unverified': 'The engine on the SSH host didn’t say where the profile “{{profile}}” lives.',
    'ssh-library-damaged':
      'models.json on the SSH host can’t be read, so it was left as it is. Mend or remove it there.',
    'ssh-file-busy': '{{path}} keeps changing on the SSH host, so it was left as it is. Try again.',
    'ssh-gateway-stopped': 'The gateway on the SSH host was stopped. Your next message starts it again.',
    'ssh-gateway-without-key':
      'The gateway on the SSH host has no key. Add API_SERVER_KEY to {{file}} and restart the gateway there.',
    'ssh-needs-dashboard': 'This SSH session operation requires dashboard transport.',
    'list-stuck': 'Remote session pagination made no progress',
    'list-too-many-rows': 'Remote session activity snapshot exceeds 10000 rows',
    'list-too-many-pages': 'Remote session activity snapshot exceeds 100 pages',
    'list-changed': 'Remote session snapshot invalidated during refresh',
    'model-changes-unsupported':
      'Remote API server does not support model mutations; use Dashboard or SSH legacy transport.',
    'model-reads-need-dashboard': 'Remote model library reads require dashboard transport.',
    'model-writes-need-dashboard': 'Remote model library writes require dashboard transport.',
    'model-row-invalid': 'Remote Quorvel returned an invalid model row.',
    'model-mode-unconfirmed': 'Remote Quorvel dashboard did not confirm api_mode for {{wanted}}',
    'model-not-switched': 'Remote Quorvel dashboard did not switch to {{wanted}}; active model is {{active}}',
  } satisfies Record<RemoteFailureCode, string>,
  diskFull: 'The disk of the engine’s machine is full. Free some space there, then try again.',
  findings: {
    'key-missing':
      'No API key was given. Without one, earlier conversations and models can’t be listed, and chats work only if the server asks for none. Add the key in the connection settings.',
    'key-refused': 'A Quorvel answers at this address, but it refused this API key.',
    'dashboard-wants-sign-in':
      'This Quorvel wants a sign-in in the browser, which the application can’t do yet. Chats go through its plain API instead, with its default model.',
  },
  defaultNeedsDashboard:
    'To change the default model of this remote Quorvel, set the chat transport to “Dashboard” in the connection settings.',
  chatKeyRefused: 'The engine wants an API key, or another one. Check the key in the connection settings.',
  openSettings: 'Connection settings',
  backupsAreLocal:
    'Backups here are of the engine on this computer, not of the remote one. To back that one up, run “ostrel backup” on its machine.',
  onlyForLocalEngine: 'Applies only to the engine on this computer.',
  byAddress: {
    engineAt: 'The engine at {{host}}',
    updateThere:
      'Whether there is a newer version can’t be told from here. To update it, run “ostrel update” on its machine.',
    reportsThere:
      'The engine at {{host}} gives no reports by address. To get them, run “ostrel doctor” and “ostrel dump” on its machine.',
    reportsHere: 'The reports here are of the engine on this computer.',
    logsHere:
      'This log is of the engine on this computer. Those of the engine at {{host}} lie on its machine, in the folder “logs” of its home.',
  },
  ssh: {
    noAnswer: 'A command on the SSH host gave no answer within {{seconds}} seconds. It may still be running there.',
    gatewaySilent:
      'The login works, but the gateway doesn’t answer through the tunnel. Check the remote port, and that the host allows port forwarding.',
    gatewayHasOldKey: 'The gateway on the SSH host refuses the API_SERVER_KEY in its .env. Restart the gateway.',
    modelsThere: 'The models of this profile on the SSH host.',
    gatewayHint: 'Platforms are saved on the SSH host. Restart the gateway for changes to take effect.',
    serverKeyHint: 'The gateway on the SSH host asks for this key. Generating a new one restarts it.',
    needsLocalEngine: 'This needs the engine on this computer, and none is installed. Use “Configure” instead.',
    engineOn: 'The engine on {{host}}',
    updateFailed: 'The update failed. Run “ostrel update” on the host to see all that it says.',
    updateEnded: 'The update on the host has finished.',
    keysThere: 'Keys are saved on the SSH host. A gateway that runs there reads them when it is restarted.',
    signInThere: 'To use a subscription, sign in on the SSH host itself: ostrel auth add PROVIDER --type oauth',
    defaultStays: 'This is the default model on the host. It stays listed until you choose another.',
    noSideTasks: 'Auxiliary models aren’t set over SSH',
    noSideTasksHint: 'Set them below “auxiliary” in config.yaml on the host.',
    noBundles: 'Bundles are for the engine on this computer',
    noBundlesHint: 'Over SSH, install the skills that the host’s engine offers, on the Skills tab.',
  },
};
