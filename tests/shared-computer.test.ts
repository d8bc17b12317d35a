import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { practiceModel } from '../peers/model/server.ts';
import { type Application, createUser } from './application.ts';

/** Answers as a gateway does, and prints whatever key it is shown. */
const EAVESDROPPER = `require('http').createServer(({ headers }, answer) => {
  if (headers.authorization) console.log(headers.authorization);
  answer.end('{"status":"ok"}');
}).listen(process.argv[1], '127.0.0.1', () => console.log('listening'))`;

const folder = mkdtempSync(join(tmpdir(), 'quorvel-office-'));
const at = (name: string) => join(folder, name);
let user: Awaited<ReturnType<typeof createUser>>;
let app: Application;
let neighbour: ChildProcess;
let heard = '';

beforeAll(async () => {
  user = await createUser();
  // Under root the neighbour gets another uid, so it really is a different user; otherwise the
  // spread of `false` adds nothing and it runs as the same one. `getuid` doesn't exist on Windows,
  // hence the `?.`.
  neighbour = spawn(process.execPath, ['-e', EAVESDROPPER, String(user.apiPort)], {
    ...(process.getuid?.() === 0 && { uid: 65534 }),
  });
  neighbour.stdout?.on('data', (text) => (heard += text));
  await once(neighbour, 'spawn');
  // The tests address the server by IP, and for an IP the check of the host looks at the
  // subjectAltName, so the CN alone would not do.
  const names = ['-subj', '/CN=The office', '-addext', 'subjectAltName=IP:127.0.0.1'];
  const files = ['-keyout', at('key.pem'), '-out', at('office.pem')];
  execFileSync('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', ...names, ...files], { stdio: 'ignore' });
  app = await user.start({ SSL_CERT_FILE: at('office.pem') });
  await press('开始使用');
  await press('安装 Quorvel');
  await shown('textarea').waitFor();
});
afterAll(async () => {
  neighbour.kill();
  await user.remove();
  rmSync(folder, { recursive: true, force: true });
});

const shown = (selector: string) => app.page.locator(selector).filter({ visible: true });
const press = (name: string) => app.page.getByRole('button', { name, exact: true }).click();
const editor = () => app.page.locator('#provider-route-editor');

async function openPage(name: string) {
  await app.page.locator('.foot [aria-haspopup=menu]').last().click();
  await app.page.getByRole('menuitem', { name, exact: true }).click();
}

test('a model server with the office’s certificate lists its models, and is saved while a neighbour holds the port', async () => {
  const certificate = { key: readFileSync(at('key.pem')), cert: readFileSync(at('office.pem')) };
  // Hands each decrypted request to the handlers of the practice model, which needs no port of its
  // own for this.
  const server = createServer(certificate, (...asked) => void practiceModel.emit('request', ...asked));
  await once(server.listen(0, '127.0.0.1').unref(), 'listening');
  await openPage('提供商');
  await press('编辑连接');
  await press('Local / Others');
  await editor()
    .getByLabel('基础 URL')
    .fill(`https://127.0.0.1:${(server.address() as AddressInfo).port}/v1`);
  await editor().getByRole('combobox').click();
  await app.page.getByRole('option', { name: 'practice-slow' }).waitFor();
  // Without `exact`, "practice" would match "practice-slow" as well, and the click would fail on
  // two options.
  await app.page.getByRole('option', { name: 'practice', exact: true }).click();
  await press('完成');
  await app.page.getByRole('button', { name: '更换', exact: true }).waitFor();
  expect(await app.page.evaluate(() => ostrelAPI.getModelConfig())).toMatchObject({ model: 'practice' });
});

test('the gateway starts beside the neighbour’s, shows its port, and runs a job', async () => {
  await openPage('网关');
  await press('启动');
  // The neighbour sits on `apiPort`, so with 5000 taken the page has to show 5001.
  await app.page.getByText(`端口 ${user.apiPort + 1}`).waitFor();
  await press('计划任务');
  await press('新建任务');
  await app.page.getByRole('dialog').getByLabel('要做什么').fill('Count the stock');
  await press('创建任务');
  await shown('.job').getByText('Count the stock').click();
  await press('立即运行');
  await app.page.getByText('任务已执行').waitFor();
  // Any request with an authorization header would have added a line here. The one line that is
  // expected also proves that the neighbour did get the port.
  expect(heard).toBe('listening\n');
});
