import type { projectFileChannels } from '../../../bridge/channels/project-files.ts';
import type { Handlers } from '../../../bridge/index.ts';
import { MAX_MEDIA_BYTES } from '../../../shared/media.ts';
import {
  type DirectoryEntry,
  imageTypeOf,
  sortEntries,
  TEXT_LIMIT,
  textBeginning,
} from '../../../shared/project-files.ts';
import { sshHost } from './current.ts';
import type { SshLine } from './line/line.ts';

const WITH_PATH = `
import base64, json, os, sys
asked = json.load(sys.stdin.buffer)
path = os.path.expanduser(asked["path"])
`;

/** As on this machine, a link to a folder counts as a folder. */
const LIST = `${WITH_PATH}
print(json.dumps([{"name": name, "isDirectory": os.path.isdir(os.path.join(path, name))} for name in os.listdir(path)]))
`;

/** Opening a pipe would wait for its other end. */
const READ = `${WITH_PATH}
if not os.path.isfile(path) or (asked["whole"] and os.path.getsize(path) > asked["bytes"]):
    sys.exit("not a file that can be shown")
with open(path, "rb") as file:
    print(json.dumps(base64.b64encode(file.read(asked["bytes"])).decode()))
`;

/** Gone, of another kind, not ours to read, or out of reach: the page says the same to all of them. */
const orNull = <Result>(reading: Promise<Result>): Promise<Result | null> => reading.catch(() => null);

/** An image of the host as a data URL; null when it isn't one, is too large or can't be read. */
export async function sshReadImage(line: SshLine, path: string): Promise<string | null> {
  const type = imageTypeOf(path);
  const data = type && (await orNull(line.python<string>(READ, { path, bytes: MAX_MEDIA_BYTES, whole: true })));
  return data ? `data:${type};base64,${data}` : null;
}

/** A chat's folder on the host. */
export const sshProjectFileHandlers = {
  'read-directory': (path) => orNull(sshHost().line.python<DirectoryEntry[]>(LIST, { path }).then(sortEntries)),
  async 'read-file'(path, maxBytes = TEXT_LIMIT) {
    const data = await orNull(sshHost().line.python<string>(READ, { path, bytes: maxBytes + 1, whole: false }));
    return data === null ? null : textBeginning(Buffer.from(data, 'base64'), maxBytes);
  },
  'read-image-file': (path) => sshReadImage(sshHost().line, path),
} satisfies Handlers<typeof projectFileChannels>;
