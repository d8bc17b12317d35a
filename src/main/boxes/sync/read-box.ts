import type { DeviceBox } from '../../box-manifest/index.ts';
import { check } from '../wire/fields.ts';
import { type BoxHello, parseHello, type RawHello } from '../wire/hello.ts';
import { fetchBoxJson, HELLO_PATH } from '../wire/http.ts';
import { type BoxSkillManifest, validateSkillManifest } from '../wire/skill-manifest.ts';
import type { Run } from './run.ts';

/** A box that has proved itself, with what it publishes. */
export interface ReadBox {
  box: DeviceBox;
  deviceId: string;
  raw: RawHello;
  hello: BoxHello;
  manifest: BoxSkillManifest;
  /** Another of its messages. */
  fetch(path: string): Promise<unknown>;
}

/** Both messages are read and validated before anything is written. Throws, with the run's failure code set. */
export async function readBox(run: Run, box: DeviceBox, deviceId: string): Promise<ReadBox> {
  const fetch = (path: string) =>
    fetchBoxJson({ address: box.address, path, deviceId, signal: run.signal }, run.current);
  run.request.onProgress?.('reading');
  const raw = await fetch(HELLO_PATH).catch((error) => {
    run.failure.code = error instanceof SyntaxError ? 'box-incompatible' : 'box-unreachable';
    throw error;
  });
  run.failure.code = 'box-incompatible';
  const hello = parseHello(raw);
  run.failure.code = 'manifest-invalid';
  check(hello.serialNumber === box.serialNumber, 'manifest-invalid');
  const manifest = await fetch('/api/v1/skills/manifest');
  validateSkillManifest(manifest, hello.serialNumber);
  return { box, deviceId, raw: raw as RawHello, hello, manifest, fetch };
}
