import { execFile } from 'node:child_process';
import { mkdtemp, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';

/** A request in two halves, with a pause between them, and a correction that interrupts the answer. */
const LINES = [
  '帮我安排一个周末',
  '只要半天，别太累。先跟我聊两个轻松的点子。',
  '等一下，只考虑室内活动，不要去户外，还得适合带小孩。用两句话告诉我。',
];
const VOICE = ['-v', 'Eddy (中文（中国大陆）)', '-r', '195', '--file-format=WAVE', '--data-format=LEI16@24000'];

/** The clips of a scripted call, spoken by the system. They stay in `userData`, to be listened to. */
export async function speakSamples(userData: string, platform = process.platform): Promise<Uint8Array[]> {
  if (platform !== 'darwin') throw new Error('benchMacOnly');
  try {
    const folder = await mkdtemp(join(userData, 'voice-fixtures-'));
    const clips: Uint8Array[] = [];
    for (const [index, line] of LINES.entries()) {
      const file = join(folder, `sample-${index}.wav`);
      await promisify(execFile)('/usr/bin/say', [...VOICE, '-o', file, line], { timeout: 4000 });
      clips.push(await readFile(file));
    }
    return clips;
  } catch (cause) {
    throw new Error('benchNoSamples', { cause });
  }
}
