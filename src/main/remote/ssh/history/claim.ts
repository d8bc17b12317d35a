import { SESSION_TERMINAL_SOURCES } from '../../../../shared/history/sessions.ts';
import { historySql } from '../../../history/index.ts';
import { sshHost } from '../current.ts';
import { sshProfileHome } from '../engine-command.ts';
import { literal, WITH_STORE } from './program.ts';

const CLAIM = `${WITH_STORE}
db = connect(asked["home"], "rw")
db.execute(${literal(historySql.CLAIM_SESSION_SQL)}, (asked["sessionId"], json.dumps(${literal(SESSION_TERMINAL_SOURCES)})))
answer(bool(db.execute("SELECT 1 FROM sessions WHERE id = ?", (asked["sessionId"],)).fetchone()))
`;

/** Says in the host's store that the user began this conversation here. False while the engine hasn't stored it. */
export async function sshClaimSessionForDesktop(sessionId: string, profile: string): Promise<boolean> {
  const { line } = sshHost();
  return line.python<boolean>(CLAIM, { home: await sshProfileHome(line, profile), sessionId });
}
