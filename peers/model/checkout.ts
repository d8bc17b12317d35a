/** Gives a checkout's first home a model that answers, until its user sets up a real one. */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

export const PORT = 24099;

const configFor = (
  port: number,
  model: string,
) => `# The practice model of this checkout answers with a few fixed sentences. For a real one, put its lines in
# place of these, and start Quorvel again:
#
# model:
#   provider: custom
#   default: name-of-the-model
#   base_url: https://address-of-the-provider/v1
#   api_key: your-key
model:
  provider: custom
  default: ${model}
  base_url: http://127.0.0.1:${port}/v1
custom_providers:
  - name: Practice
    model: ${model}
    base_url: http://127.0.0.1:${port}/v1
`;

/** Writes the home's `config.yaml` unless it has one. */
export async function writeFirstConfig(home: string, port = PORT, model = 'practice'): Promise<void> {
  await mkdir(home, { recursive: true, mode: 0o700 });
  await writeFile(join(home, 'config.yaml'), configFor(port, model), { flag: 'wx', mode: 0o600 }).catch((error) => {
    if (error.code !== 'EEXIST') throw error;
  });
}

/** For the application's Node: its process then runs the practice model too. */
export const withPracticeModel = ['--import', pathToFileURL(join(import.meta.dirname, 'within-application.ts')).href];
