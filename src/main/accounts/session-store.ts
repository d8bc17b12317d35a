import { dirname } from 'node:path';
import { readWhenFree, removeWhenFree } from '../../platform/files/index.ts';
import type { Secrets } from '../../platform/types.ts';
import {
  flushFolder,
  isMissing,
  normalizeAccountId,
  presence,
  type RecoveryReason,
  replaceFile,
} from '../roots/index.ts';
import { type ExpectedSource, prepareFileReplacement, type StagedFileChange } from '../shared-files/index.ts';
import { type AuthSessionRecord, parseSessionRecord, sessionRecordFor } from './session-record.ts';

/** Why a session file that exists can't be used. Such a file is never taken for "signed out", and never thrown away. */
type SessionRecoveryReason = Exclude<RecoveryReason, 'identity-io-unknown'>;

type PersistedSessionRead =
  | { status: 'missing' | 'invalid' }
  | { status: 'unknown'; reason: SessionRecoveryReason }
  | { status: 'read'; record: AuthSessionRecord };

type SessionInspection =
  Exclude<PersistedSessionRead, { status: 'read' }> | { status: 'verified' | 'identity-mismatch' };

export type PreparedSessionCommit =
  | { ok: false; error: 'session-persist-failed' }
  | { ok: true; publish(): boolean; finalize(): boolean; rollback(): boolean };

interface SessionStoreParts {
  /** The session file of the active data root. */
  activeFile: () => string;
  secrets: Secrets;
  /** False until the desktop has started; the secrets are unavailable till then, too. */
  ready: () => boolean;
  /** Every change of a login ends the leases on the old one. */
  invalidate: () => void;
}

/** The logins of the data roots, sealed in one file each, and the copy that stands in for a file that can't be read. */
export function createSessionStore({ activeFile, secrets, ready, invalidate }: SessionStoreParts) {
  let memory: AuthSessionRecord | null = null;
  const recovery = new Map<string, SessionRecoveryReason>();

  function setRecovery(file: string, reason: SessionRecoveryReason | undefined): void {
    if (recovery.get(file) === reason) return;
    invalidate();
    if (reason) recovery.set(file, reason);
    else recovery.delete(file);
  }

  function canSeal(): boolean {
    try {
      return secrets.available();
    } catch {
      // Storage that can't even answer can't be used either.
      return false;
    }
  }

  /** Reads the file afresh; one that exists but can't be opened gets a recovery mark, which locks its root. */
  function readPersistedSession(file = activeFile()): PersistedSessionRead {
    const unknown = (reason: SessionRecoveryReason): PersistedSessionRead => {
      setRecovery(file, reason);
      return { status: 'unknown', reason };
    };
    let sealed: Uint8Array;
    try {
      sealed = readWhenFree(file);
    } catch (error) {
      return isMissing(error) ? { status: 'missing' } : unknown('read-failed');
    }
    if (!canSeal()) return unknown('storage-unavailable');
    let text: string;
    try {
      text = secrets.decrypt(sealed);
    } catch {
      return unknown('decrypt-failed');
    }
    const record = parseSessionRecord(text);
    return record ? { status: 'read', record } : { status: 'invalid' };
  }

  /** Whether the file holds a login of that account; if so, it needs no recovery any more. */
  function inspectPersistedSessionForAccount(account: unknown, file = activeFile()): SessionInspection {
    const read = readPersistedSession(file);
    if (read.status !== 'read') return read;
    const accountId = normalizeAccountId(account);
    if (!accountId || read.record.accountId !== accountId) return { status: 'identity-mismatch' };
    setRecovery(file, undefined);
    return { status: 'verified' };
  }

  /** Whether exactly this login is on the disk; the copy in memory proves nothing. */
  function verifyPersistedSessionForAccount(token: string, account: unknown, file = activeFile()): boolean {
    const accountId = normalizeAccountId(account);
    if (!token || !accountId || !file) return false;
    const read = readPersistedSession(file);
    if (read.status !== 'read' || read.record.token !== token || read.record.accountId !== accountId) return false;
    setRecovery(file, undefined);
    return true;
  }

  function current(): AuthSessionRecord | null {
    const read = readPersistedSession();
    return read.status === 'read' ? read.record : memory;
  }

  const loadSession = () => current()?.token;
  const loadSessionAccountId = () => current()?.accountId;
  function loadSessionCatalogScopeKey(): string | undefined {
    const session = current();
    return session?.catalogScopeKey ?? session?.token;
  }

  /** Never fails: who must know whether the login reached the disk verifies it afterwards. */
  function saveSessionForAccount(token: string, account: unknown, file = activeFile()): void {
    if (!ready()) return;
    const record = sessionRecordFor(token, account);
    invalidate();
    memory = record.token ? record : null;
    if (!canSeal()) return;
    try {
      replaceFile(file, secrets.encrypt(JSON.stringify(record)));
    } catch {
      // The copy in memory serves until the application ends, unless the file still holds an earlier login.
    }
  }

  /** Stages a login for a root; it takes effect only while the file still holds what was read, and can be taken back. */
  function prepareSessionForAccount(
    token: string,
    account: unknown,
    { file = activeFile(), expectedFile }: { file?: string; expectedFile?: ExpectedSource } = {},
  ): PreparedSessionCommit {
    const record = sessionRecordFor(token, account);
    const change = token && record.accountId && canSeal() ? stage(record, file, expectedFile) : null;
    if (!change) return { ok: false, error: 'session-persist-failed' };

    const memoryBefore = memory;
    const reasonBefore = recovery.get(file);
    let finalized = false;
    return {
      ok: true,
      publish: () => change.publish(),
      finalize() {
        if (!change.matches() || (memory !== memoryBefore && memory !== record)) return false;
        memory = record;
        finalized = true;
        setRecovery(file, undefined);
        invalidate();
        return true;
      },
      rollback() {
        if (!change.rollback()) return false;
        if (!finalized) return true;
        if (memory === record) {
          memory = memoryBefore;
          invalidate();
        }
        setRecovery(file, reasonBefore);
        return true;
      },
    };
  }

  function stage(record: AuthSessionRecord, file: string, expected?: ExpectedSource): StagedFileChange | null {
    const verify = (written: Uint8Array) => {
      const read = parseSessionRecord(secrets.decrypt(written));
      return read?.token === record.token && read.accountId === record.accountId;
    };
    try {
      return prepareFileReplacement(file, secrets.encrypt(JSON.stringify(record)), { verify, expected });
    } catch {
      // Whatever failed, the file is as it was, and the caller has one answer for it.
      return null;
    }
  }

  /** Forgets the login; false when its file is still there, so that the next start would be signed in again. */
  function clearSession(file = activeFile()): boolean {
    invalidate();
    memory = null;
    try {
      if (removeWhenFree(file)) flushFolder(dirname(file));
    } catch {
      // What counts is whether the file is gone.
    }
    if (presence(file) !== false) return false;
    setRecovery(file, undefined);
    return true;
  }

  const sessionRecoveryReason = (file = activeFile()) => recovery.get(file);
  const isSessionRecoveryRequired = (file = activeFile()) => recovery.has(file);

  return {
    readPersistedSession,
    inspectPersistedSessionForAccount,
    verifyPersistedSessionForAccount,
    loadSession,
    loadSessionAccountId,
    loadSessionCatalogScopeKey,
    saveSessionForAccount,
    prepareSessionForAccount,
    clearSession,
    sessionRecoveryReason,
    isSessionRecoveryRequired,
  };
}
