import { closeSync, existsSync, fstatSync, openSync, readSync } from 'node:fs';
import { mkdir, readdir, rm, statfs, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { backup, DatabaseSync } from 'node:sqlite';
import { moveWhenFree } from '../../../platform/files/index.ts';
import { closeDbConnection, EMERGENCY_COPIES } from '../../history/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';

const HEADER = 'SQLite format 3\0';
const KEEP = 2;
/** The copy must not take the room that the running engine, and the new one, still need. */
const ROOM_LEFT = 256 << 20;
/** All pages in one step, and so under one read transaction; in several, each write of the engine would begin it anew. */
const ALL_PAGES = 2 ** 31 - 1;

interface StateDbCheck {
  exists: boolean;
  size: number;
  headerOk: boolean;
  message: string;
}

type EmergencyBackup = { backedUp: true; stamp: string; path: string } | { backedUp: false; reason: string };

/** Copies the default profile's conversations before any engine process is stopped. Never fails a run. */
export async function guardStateDbBeforeKill(phase: '安装/修复' | '更新'): Promise<void> {
  const about = `[state.db] ${phase}前`;
  try {
    const { exists, headerOk, size, message } = checkStateDb(enginePaths.OSTREL_HOME);
    if (!exists) return console.log(`${about}:${message}`);
    if (!headerOk) return console.error(`${about}已异常:${message}`);
    const made = await emergencyBackupStateDb(enginePaths.OSTREL_HOME);
    if (made.backedUp) console.log(`${about}应急备份完成:${made.stamp}(${size} 字节)`);
    else console.warn(`${about}应急备份未完成:${made.reason}`);
  } catch (error) {
    console.error(`${about}应急备份异常:`, error);
  }
}

function checkStateDb(home: string): StateDbCheck {
  const file = join(home, 'state.db');
  if (!existsSync(file))
    return { exists: false, size: 0, headerOk: false, message: 'state.db 不存在(全新安装尚未建库)' };
  let size = 0;
  const unsound = (message: string) => ({ exists: true, size, headerOk: false, message });
  // Closing a file drops every lock that this process holds on it, those of its SQLite connection too.
  closeDbConnection();
  const header = Buffer.alloc(HEADER.length);
  try {
    const handle = openSync(file, 'r');
    try {
      size = fstatSync(handle).size;
      readSync(handle, header);
    } finally {
      closeSync(handle);
    }
  } catch (error) {
    return unsound(`state.db 无法读取:${(error as Error).message}`);
  }
  if (size < HEADER.length) return unsound(`state.db 已损坏:文件只有 ${size} 字节,不足一个 SQLite 头`);
  if (header.toString('latin1') !== HEADER) return unsound(`state.db 已损坏:SQLite 头不匹配(${size} 字节,疑似被清零)`);
  return { exists: true, size, headerOk: true, message: `state.db 正常(${size} 字节)` };
}

/**
 * SQLite itself makes the copy, away from the main thread: the store as it was at one moment, with what its write-ahead
 * log held. Its files copied one after the other might not fit together, since the engine still writes.
 */
export async function emergencyBackupStateDb(home: string, { now = new Date() } = {}): Promise<EmergencyBackup> {
  const { headerOk, message, size } = checkStateDb(home);
  if (!headerOk) return { backedUp: false, reason: message };
  const root = join(home, EMERGENCY_COPIES);
  const stamp = now.toISOString().replace(/[:.]/g, '-');
  // Under its name only when it is whole: half a copy must not push a whole one out.
  const unfinished = join(root, '.unfinished');
  try {
    await rm(unfinished, { recursive: true, force: true });
    const disk = await statfs(home);
    if (disk.blocks > 0 && disk.bavail * disk.bsize < size + ROOM_LEFT) throw new Error('磁盘空间不足');
    await mkdir(unfinished, { recursive: true, mode: 0o700 });
    await writeFile(join(unfinished, 'state.db'), '', { mode: 0o600 });
    using store = new DatabaseSync(join(home, 'state.db'), { readOnly: true });
    await backup(store, join(unfinished, 'state.db'), { rate: ALL_PAGES });
    await moveWhenFree(unfinished, join(root, stamp));
  } catch (error) {
    await removeQuietly(unfinished);
    return { backedUp: false, reason: `应急备份写入失败:${(error as Error).message}` };
  }
  await pruneEmergencyBackups(root);
  return { backedUp: true, stamp, path: join(root, stamp, 'state.db') };
}

async function pruneEmergencyBackups(root: string): Promise<void> {
  const names = await readdir(root).catch(() => []); // then there is nothing to prune
  for (const name of names.sort().slice(0, -KEEP)) await removeQuietly(join(root, name));
}

const removeQuietly = (path: string) => rm(path, { recursive: true, force: true }).catch(() => {}); // only costs room
