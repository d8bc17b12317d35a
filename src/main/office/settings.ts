/** Port and address as the user chose them, and the two files from which the office learns of them. */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { whenFree } from '../../platform/files/index.ts';
import { getApiServerKey, getModelConfig } from '../engine-files/index.ts';
import { enginePaths, profileOrActive } from '../profile-paths/index.ts';
import { parseJsonObject, safeWriteFile, setAside, settledBytes } from '../shared-files/index.ts';

const DEFAULT_PORT = 3000;
const DEFAULT_ADAPTER_PORT = 18989;
const DEFAULT_WS_URL = 'ws://localhost:18989';
const OLD_DEFAULT_WS_URL = 'ws://localhost:18789';
const CONTROL_CHARACTER = /\p{Cc}/u;

export const inEngineHome = (name: string) => join(enginePaths.OSTREL_HOME, name);
export const officeFolder = () => inEngineHome('quorvel-office');
export const isCloned = () => existsSync(join(officeFolder(), 'package.json'));
/** There while the first `npm install` hasn't ended well: one that broke off leaves a `node_modules` too. */
export const unfinishedMark = () => join(officeFolder(), '.quorvel-unfinished');
export const isInstalled = () => existsSync(join(officeFolder(), 'node_modules')) && !existsSync(unfinishedMark());

/** Empty when there is no such file. */
export const textOf = (file: string) => whenFree(() => readFile(file, 'utf8')).catch(() => '');

const isPort = (port: number) => Number.isInteger(port) && port >= 1 && port <= 65535;

export async function getKavrinPort(): Promise<number> {
  const port = Number.parseInt(await textOf(inEngineHome('kavrin-port')), 10);
  return isPort(port) ? port : DEFAULT_PORT;
}

export async function getKavrinWsUrl(): Promise<string> {
  const address = (await textOf(inEngineHome('kavrin-ws-url'))).trim();
  return !address || address === OLD_DEFAULT_WS_URL || CONTROL_CHARACTER.test(address) ? DEFAULT_WS_URL : address;
}

export const adapterPortFromWsUrl = (address: string) => Number(URL.parse(address)?.port) || DEFAULT_ADAPTER_PORT;

export async function setKavrinPort(port: number): Promise<boolean> {
  if (!isPort(port)) return false;
  safeWriteFile(inEngineHome('kavrin-port'), String(port));
  await writeKavrinSettings();
  return true;
}

export async function setKavrinWsUrl(address: string): Promise<boolean> {
  if (CONTROL_CHARACTER.test(address)) return false; // a line break would add variables to `.env`
  safeWriteFile(inEngineHome('kavrin-ws-url'), address);
  await writeKavrinSettings();
  return true;
}

/** The office starts with what is on the disk, so a failure is only logged. */
export async function writeKavrinSettings(agent?: string): Promise<void> {
  const profile = profileOrActive(agent);
  const address = await getKavrinWsUrl();
  for (const write of [writeOwnSettings, writeEnvironment])
    await write(address, profile).catch((error) => console.warn('[office] settings not written:', error.message));
}

async function writeOwnSettings(url: string, profile: string): Promise<void> {
  const file = join(homedir(), '.openclaw/kavrin/settings.json');
  const present = settledBytes(file)?.toString();
  const settings = parseJsonObject(present);
  // The file is another program's: what can't be read may still be mended by hand.
  if (present?.trim() && !settings) setAside(file, present);
  const wanted = JSON.stringify({ ...settings, adapter: 'quorvel', url, token: getApiServerKey(profile) }, null, 2);
  if (wanted !== present) safeWriteFile(file, wanted, 0o600);
}

async function writeEnvironment(address: string, profile: string): Promise<void> {
  if (!existsSync(officeFolder())) return;
  const key = getApiServerKey(profile);
  const lines = [
    '# Auto-configured by Quorvel',
    `PORT=${await getKavrinPort()}`,
    'HOST=127.0.0.1',
    `NEXT_PUBLIC_GATEWAY_URL=${address}`,
    `KAVRIN_GATEWAY_URL=${address}`,
    `KAVRIN_GATEWAY_TOKEN=${key}`,
    'KAVRIN_GATEWAY_ADAPTER_TYPE=ostrel',
    `OSTREL_API_KEY=${key}`,
    `OSTREL_ADAPTER_PORT=${adapterPortFromWsUrl(address)}`,
    `OSTREL_MODEL=${getModelConfig(profile).model.trim() || 'quorvel'}`,
    'OSTREL_AGENT_NAME=Quorvel',
  ];
  if (lines.some((line) => CONTROL_CHARACTER.test(line))) throw new Error('a value holds a control character');
  const file = join(officeFolder(), '.env');
  const wanted = `${lines.join('\n')}\n`;
  if (wanted !== (await textOf(file))) safeWriteFile(file, wanted, 0o600);
}
