import { hasFinishedHistoryMarker, historySql } from '../../../history/index.ts';
import { isValidProfileName } from '../../../profile-paths/index.ts';
import type { SshLine } from '../line/line.ts';
import { literal, WITH_STORE } from './program.ts';

/** Somebody waits to write, so the engine isn't asked for the home: it is the usual one, or the answer is no. */
const FINISHED_PROGRAM = `${WITH_STORE}
home = os.path.expanduser("~/.ostrel")
if asked["profile"] != "default":
    home = os.path.join(home, "profiles", asked["profile"])
answer(connect(home, "ro").execute(${literal(historySql.FINISHED_HISTORY_SQL)}, [asked["sessionId"]]).fetchone())
`;

/** Whether a conversation has ended for good; false when that can't be told. */
export async function sshIsFinishedHistory(line: SshLine, sessionId: unknown, profile: unknown): Promise<boolean> {
  if (typeof sessionId !== 'string' || sessionId === '' || !isValidProfileName(profile)) return false;
  return line.python(FINISHED_PROGRAM, { sessionId, profile }, 4000).then(hasFinishedHistoryMarker, () => false);
}
