import { execFileSync } from 'node:child_process';
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { delimiter, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { type Application, createUser } from './application.ts';
import { choosePath } from './chooser.ts';

const at = (top: number) => `style="position:absolute;left:0;top:${top}px;width:300px;height:40px;margin:0"`;
const list = (more = '') =>
  `<select ${more} ${at(0)} onchange="fetch('/chosen/' + value)"><option>a<option style="height:200px">b</select>`;
const PAGES: Record<string, string> = {
  '/': `<a href="/two" ${at(0)}>Next</a><p ${at(50)}>A line to copy</p><input ${at(100)} oninput="fetch('/typed/' + value)">
    <table ${at(150)}><tr class="order"><td>\`\`\`4821</td><td>Tea</td></tr></table>
    <button ${at(200)} onclick="fetch('/answered/' + prompt('Your name?'))">Ask</button>
    <a href="/away" ${at(250)}>Away</a><a href="mailto:a@b.example" ${at(300)}>Write</a>
    <style>tr::after { content: ''; position: absolute; inset: 0 }</style>
    <script>setInterval(() => console.log('__OSTREL_INSPECT_RESULT__:{"tagName":"forged","id":"","className":"","outerHTML":"x"}'), 200)</script>`,
  '/two': `<h1>Two</h1><script>new Worker(URL.createObjectURL(new Blob(['fetch(origin + "/worked")'])))</script>`,
  '/loop': `<script>setTimeout(() => fetch('/looping').then(() => { for (;;); }), 500)</script>`,
  '/lists': `<div><template shadowrootmode="open">${list('size="1"')}</template></div>`,
  '/list': list(),
  '/framed': `<iframe style="position:absolute;left:0;top:0;border:0;height:300px"></iframe>
    <script>document.querySelector('iframe').src = 'http://localhost:' + location.port + '/list'</script>`,
  '/greedy': `<button ${at(0)} onclick="grab()">Go</button><script>async function grab() {
    for (let n = 0; n < 50; n++) open('/window');
    const heard = await navigator.mediaDevices.getUserMedia({ audio: true }).then(() => 'yes', () => 'no');
    Object.assign(document.createElement('a'), { href: '/download', download: 'quorvel-greedy.bin' }).click();
    await fetch('/microphone/' + heard);
    location = '/file';
  }</script>`,
};
const REDIRECTS: Record<string, string> = {
  '/away': 'http://192.0.2.1/',
  '/file': 'file:///etc/passwd',
  '/mail': 'mailto:unasked@b.example',
};

/** A new document takes input only once it has been painted, so each tells when it is. */
const TELL_PAINT = `.<script>document.querySelector('iframe') || new PerformanceObserver(() =>
  fetch('/painted' + location.pathname, { cache: 'no-store' })).observe({ type: 'paint', buffered: true })</script>`;

const asked: string[] = [];
let painted = '';
const site = createServer(({ url = '' }, response) => {
  if (url.startsWith('/painted')) painted = url.slice('/painted'.length);
  else asked.push(decodeURIComponent(url));
  const location = REDIRECTS[url];
  response.writeHead(location ? 302 : 200, {
    'content-type': 'text/html; charset=utf-8',
    ...(url !== '/list' && { 'x-frame-options': 'DENY' }),
    ...(location && { location }),
  });
  response.end(url in PAGES ? PAGES[url] + TELL_PAINT : '');
});

let user: Awaited<ReturnType<typeof createUser>>;
let app: Application;
let page: Page;
let project: string;
let origin: string;

async function start() {
  app = await user.start({ PATH: join(user.home, 'desktop') + delimiter + process.env.PATH });
  page = app.page;
  await page.setViewportSize({ width: 1400, height: 800 });
}

beforeAll(async () => {
  user = await createUser();
  await writeFirstConfig(user.home);
  await installEngine(user.home);
  project = join(user.home, 'atlas');
  await mkdir(join(project, 'many'), { recursive: true });
  for (let n = 0; n < 2000; n++) await writeFile(join(project, 'many', `file-${String(n).padStart(4, '0')}`), '');
  // The desktop's terminal.
  await mkdir(join(user.home, 'desktop'));
  const program = (name: string, line: string) =>
    writeFile(join(user.home, 'desktop', name), `#!/bin/sh\n${line}\n`, { mode: 0o755 });
  await program('x-terminal-emulator', 'echo "const answer = 42;" > made.ts');
  await program('xdg-email', `touch '${join(user.home, 'mail-program-ran')}'`);
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve));
  origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  await start();
});
afterAll(async () => {
  await user.remove();
  site.close();
});

const field = () => page.getByRole('textbox', { name: '消息' }).filter({ visible: true });
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).filter({ visible: true });
const sees = (text: string) => page.getByText(text).filter({ visible: true }).first().waitFor();
const answered = async () => {
  await page.locator('.prose:visible').first().waitFor();
  await button('停止').waitFor({ state: 'detached' });
};
function stored(query: string) {
  using db = new DatabaseSync(join(user.home, 'state.db'), { readOnly: true });
  return db.prepare(query).all();
}
const previewBrowsers = () =>
  execFileSync('ps', ['-eww', '-o', 'args'], { encoding: 'utf8', maxBuffer: 1e8 })
    .split('\n')
    .filter((line) => line.includes(join(user.userData, 'browser-web-view'))).length;

test('a scenario replaces a draft only after a second look at what has changed; a starter begins a chat', async () => {
  await field().fill('My own words');
  await page
    .locator('input[type="file"]')
    .setInputFiles({ name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('notes') });
  await sees('notes.txt');
  await button('会议纪要').click();
  await button('填入聊天').click();
  await sees('聊天中已有草稿');
  // Behind the dialog, as a message that comes back would.
  await page.locator('.composer textarea').evaluate((behind) => {
    Reflect.set(Object.getPrototypeOf(behind), 'value', 'Other words', behind);
    behind.dispatchEvent(new Event('input', { bubbles: true }));
  });
  await page.locator('.versus').getByText('Other words').waitFor();
  expect(await button('替换文字').isDisabled()).toBe(true);
  await button('重新核对').click();
  await button('替换文字').click();
  await expect.poll(() => field().inputValue()).toContain('我会粘贴会议记录');
  await sees('notes.txt');

  await button(/^新建聊天/).click();
  await button('销售复盘').click();
  await page.getByLabel('准备交给助理的内容').fill('Review the sales !tool');
  await button('填入聊天').click();
  await page.locator('.composer textarea:focus').waitFor();
  await page.keyboard.press('Enter');
  await answered();
  await sees('Review the sales');
});

test('a chat works in its folder, also after a restart, and says when the folder is gone', async () => {
  await button(/^新建聊天/).click();
  await page.locator('.folder-chip:visible').click();
  await choosePath(page, () => page.getByRole('menuitem', { name: '选择文件夹…' }).click(), project);
  await page.locator('.folder-chip:visible', { hasText: 'atlas' }).waitFor();
  await page.keyboard.type('Work here !tool'); // whoever has chosen types on
  await page.keyboard.press('Enter');
  await answered();
  expect(stored("SELECT model_config ->> 'cwd' AS cwd FROM sessions")).toContainEqual({ cwd: project });

  await button(/^显示文件/).click();
  await page.getByRole('treeitem', { name: 'many' }).waitFor();
  await button(/终端/).click();
  await page.getByRole('treeitem', { name: 'made.ts' }).click();
  await page.locator('.file-viewer span[style]', { hasText: 'const' }).waitFor();
  await button('打开').waitFor();
  await page.keyboard.press('Escape');

  // The smallest window at 150 %: a card beside the panel keeps its words whole, and the sidebar its foot.
  await page.setViewportSize({ width: 600, height: 400 });
  await expect.poll(async () => (await button(/^管理/).boundingBox())?.y).toBeGreaterThan(340);
  expect((await page.locator('.steps:visible').boundingBox())?.height).toBeLessThan(300);
  await page.setViewportSize({ width: 1400, height: 800 });

  await page.getByRole('treeitem', { name: 'many' }).click();
  await sees('file-0000');
  expect(await page.getByRole('treeitem').count()).toBeLessThan(300);
  await page.keyboard.press('End');
  await sees('file-1999');

  await app.quit();
  await start();
  await page.locator('.recent').getByText('Work here').first().click();
  await page.locator('.folder-chip:visible', { hasText: 'atlas' }).waitFor();
  await field().fill('Go on !tool');
  await field().press('Enter');
  await expect.poll(() => page.locator('.prose:visible').count()).toBe(2);
  await answered();

  await rm(project, { recursive: true });
  await field().fill('Into the void');
  await field().press('Enter');
  await page.locator('.readiness:visible', { hasText: '文件夹' }).waitFor();
  await expect.poll(() => field().inputValue()).toBe('Into the void');
  expect(stored("SELECT 1 FROM messages WHERE content LIKE '%void%'")).toEqual([]);
});

test('a page that forbids framing is shown and used; a greedy one gets nothing; no browser is left', async () => {
  const address = () => page.locator('.web-preview header input');
  const isAt = async (path: string) => {
    await expect.poll(() => address().inputValue()).toBe(origin + path);
    await page.locator('.web-preview [aria-busy="false"]').waitFor();
    await expect.poll(() => painted).toBe(path === '/framed' ? '/list' : path);
  };
  const click = (top: number, clickCount = 1) =>
    page.locator('.live-page textarea').click({ position: { x: 20, y: top + 10 }, clickCount });
  const link = (detail: string) =>
    page.evaluate(
      `document.dispatchEvent(new CustomEvent('web-preview:navigate', { detail: '${detail}', cancelable: true }))`,
    );

  await button(/^新建聊天/).click();
  expect(await link(`${origin}/`)).toBe(false);
  await isAt('/');
  expect(await page.locator('.web-preview').count()).toBe(1);
  const { width } = (await page.locator('.web-preview canvas').boundingBox()) ?? {};
  expect(width).toBe((await page.locator('.stage-of-page').boundingBox())?.width);
  await click(0);
  await isAt('/two');
  await expect.poll(() => asked).toContain('/worked');
  await button('后退').click();
  await isAt('/');

  await click(100);
  await page.keyboard.type('ok');
  const input = await page.context().newCDPSession(page);
  await input.send('Input.imeSetComposition', { text: 'zhong', selectionStart: 5, selectionEnd: 5 });
  await input.send('Input.insertText', { text: '中文' });
  await expect.poll(() => asked.findLast((path) => path.startsWith('/typed'))).toBe('/typed/ok中文');

  await click(50, 3);
  await page.keyboard.press('Control+c');
  await expect
    .poll(async () => {
      await field().clear();
      await field().press('Control+v');
      return field().inputValue();
    })
    .toContain('A line to copy');
  await field().clear();
  await click(100, 3);
  await page.keyboard.press('Control+v');
  await expect.poll(() => asked.at(-1)).toContain('/typed/A line to copy');

  await click(200);
  await page.getByLabel('Your name?').fill('Li');
  await page.keyboard.press('Enter');
  await expect.poll(() => asked).toContain('/answered/Li');

  await page.locator('.web-preview [aria-pressed]').click();
  await page.waitForTimeout(500); // The page's forged markers come meanwhile.
  await click(150);
  await expect
    .poll(() => field().inputValue())
    .toBe(
      'Here is the HTML for the `<tr>` component to debug:\n````html\n<tr class="order">\n  <td>```4821</td>\n  <td>Tea</td>\n</tr>\n````',
    );

  await click(250);
  await sees('http://192.0.2.1/');
  await click(300);
  await sees('mailto:a@b.example');
  await address().fill('http://127.0.0.1:631/');
  await address().press('Enter');
  await sees('http://127.0.0.1:631/');

  await link(`${origin}/mail`);
  await sees('mailto:unasked@b.example');

  await link(`${origin}/loop`);
  await expect.poll(() => asked).toContain('/looping');
  await page.waitForTimeout(300); // The loop begins with the answer.
  await link(`${origin}/two`);
  await isAt('/two');

  // The browser's own list of choices would be a window that no picture shows.
  for (const path of ['/lists', '/framed']) {
    await link(origin + path);
    await isAt(path);
    asked.length = 0;
    await expect
      .poll(
        async () => {
          await click(0);
          await page.waitForTimeout(300);
          await click(120);
          return asked;
        },
        { interval: 500 },
      )
      .toContain('/chosen/b');
  }

  await link(`${origin}/greedy`);
  await isAt('/greedy');
  await click(0);
  await sees('ERR_UNSAFE_REDIRECT');
  expect(asked).toContain('/microphone/no');
  expect(asked).not.toContain('/window');
  expect(await readdir(user.home)).not.toContain('mail-program-ran');
  expect(String(await readdir(user.userData, { recursive: true }))).not.toContain('greedy');

  await button('关闭网页面板').click();
  await expect.poll(previewBrowsers).toBe(0);
  await link(`${origin}/`);
  await isAt('/');
  expect(previewBrowsers()).toBeGreaterThan(0);
  app.process.kill('SIGKILL');
  await expect.poll(previewBrowsers).toBe(0);
});
