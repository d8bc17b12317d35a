import type { engineFilesChannels } from '../../../../bridge/channels/engine-files.ts';
import type { installChannels } from '../../../../bridge/channels/install.ts';
import type { Handlers } from '../../../../bridge/index.ts';
import type { AgentMemory } from '../../../../shared/engine/memory.ts';
import { describeMemoryProvider, KNOWN_MEMORY_PROVIDERS } from '../../../../shared/engine/memory-providers.ts';
import { assertAsItWasRead, DEFAULT_SOUL } from '../../../engine-files/index.ts';
import { memoryEntryAt, memoryOfTexts, withMemoryEntry, withNewMemoryEntry } from '../../../memory/index.ts';
import { WITH_CHECKOUT } from './checkout.ts';
import { farProfile } from './far-profile.ts';

const [MEMORY, USER, SOUL] = ['memories/MEMORY.md', 'memories/USER.md', 'SOUL.md'];

/** Both counts are 0 when the store is missing or can't be read. */
const STATS = `
import json, pathlib, sqlite3, sys
try:
    store = sqlite3.connect(pathlib.Path(json.load(sys.stdin.buffer), "state.db").as_uri() + "?mode=ro", uri=True)
    counts = store.execute("SELECT (SELECT count(*) FROM sessions), (SELECT count(*) FROM messages)").fetchone()
except sqlite3.Error:
    counts = (0, 0)
print(json.dumps({"totalSessions": counts[0], "totalMessages": counts[1]}))
`;

const PLUGINS = `${WITH_CHECKOUT}
roots = [Path(p).expanduser() for p in ("~/.ostrel", "~/ostrel", "~/ostrel-agent")] + ([checkout] if checkout else [])
print(json.dumps([p.name for root in roots for p in root.glob("plugins/memory/[!_.]*") if p.is_dir()]))
`;

const changeMemory = async (profile: string | undefined, edit: (text: string) => string | undefined) =>
  (await farProfile(profile)).change(MEMORY, (text = '') => edit(text));

async function replace(file: string, text: string, profile?: string, read?: string): Promise<string> {
  await (await farProfile(profile)).change(file, (present = '') => {
    assertAsItWasRead(present, read);
    return text;
  });
  return text;
}

/** What an agent on the host remembers, and who it is. */
export const sshMemoryHandlers = {
  async 'read-memory'(profile) {
    const far = await farProfile(profile);
    const [memory, user, config, stats] = await Promise.all([
      far.read(MEMORY),
      far.read(USER),
      far.config().catch(() => undefined), // Half edited, perhaps: then the usual limits are shown.
      far.line.python<AgentMemory['stats']>(STATS, far.home),
    ]);
    return { ...memoryOfTexts(memory, user ?? '', (key) => config?.getText(key)), stats };
  },
  'add-memory-entry': (content, profile) =>
    content.trim() !== '' && changeMemory(profile, (text) => withNewMemoryEntry(text, content)),
  async 'update-memory-entry'(index, content, profile, read) {
    if (content.trim() === '') return false;
    let isThere = false;
    await changeMemory(profile, (text) => {
      isThere = memoryEntryAt(text, index) !== undefined;
      return withMemoryEntry(text, index, content, read);
    });
    return isThere;
  },
  'remove-memory-entry': (index, profile, read) =>
    changeMemory(profile, (text) => withMemoryEntry(text, index, undefined, read)),
  'write-user-profile': (content, profile, read) =>
    replace(USER, content, profile, read).then(
      () => ({ success: true }),
      (error: Error) => ({ success: false, error: error.message }),
    ),
  'read-soul': async (profile) => (await (await farProfile(profile)).read(SOUL)) ?? '',
  'write-soul': (text, profile, read) => replace(SOUL, text, profile, read).then(() => true),
  'reset-soul': (profile, read) => replace(SOUL, DEFAULT_SOUL, profile, read),
  async 'discover-memory-providers'(profile) {
    try {
      const far = await farProfile(profile);
      const [config, plugins] = await Promise.all([far.config(), far.line.python<string[]>(PLUGINS)]);
      const active = config.getText('memory.provider');
      const names = [...new Set([...KNOWN_MEMORY_PROVIDERS, ...plugins])].sort();
      return names.map((name) => ({ ...describeMemoryProvider(name), installed: true, active: name === active }));
    } catch {
      return []; // The page's other readings tell of a lost line.
    }
  },
} satisfies Handlers<typeof engineFilesChannels & typeof installChannels>;
