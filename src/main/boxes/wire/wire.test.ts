import { expect, test } from 'vitest';
import * as box from '../../../../peers/box/messages.ts';
import { boxRecord, pythonService, sharedSkill } from '../../../../peers/box/record.ts';
import { runningBox } from '../office.fixture.ts';
import { announcement, discoverDatagram } from './datagrams.ts';
import { parseHello } from './hello.ts';
import { fetchBoxJson, HELLO_PATH } from './http.ts';
import { oddServers, parseMcp, parseMcpSecrets } from './mcp-servers.ts';
import { parseBoxAddress } from './protocol.ts';
import { readSkills, validateSkillManifest } from './skill-manifest.ts';

const record = boxRecord('10.0.0.5', 'B1', {
  notices: [{ id: 'n', title: 'News', body: '', publishedAt: 'last week' }],
  services: [pythonService('kb'), { name: 'video', url: 'https://video.test/mcp' }],
  skills: [sharedSkill('minutes'), sharedSkill('travel')],
});

/** A message as it comes over the wire, with one field changed. */
function withField(message: unknown, path: string, value: unknown) {
  const copy = JSON.parse(JSON.stringify(message));
  const keys = path.split('.');
  keys.slice(0, -1).reduce((at, key) => at[key], copy)[keys.at(-1) ?? ''] = value;
  return JSON.parse(JSON.stringify(copy));
}

test('a hello is kept as it was sent, a date that is none included', () => {
  const { catalog, notices } = parseHello(withField(box.hello(record), 'models.0.maxImages', 4));
  expect(catalog.items[0]).toMatchObject({ supportsImages: false });
  expect(catalog.items[0]).not.toHaveProperty('maxImages');
  expect(notices).toEqual(record.notices);
  expect(parseHello(withField(box.hello(record), 'site.name', ' ')).site.name).toBeNull();
  expect(parseHello(box.hello({ ...record, olderHello: true })).catalog.items).toMatchObject([{ groupKey: null }]);
  expect(parseHello(box.hello({ ...record, olderHello: true, models: [] })).catalog).toEqual({
    source: 'model',
    state: 'switching',
    items: [],
  });
});

test.each([
  ['protocolVersion', 1],
  ['serialNumber', ' '],
  ['site.location', undefined],
  ['client.downloadUrl', undefined],
  ['models', null],
  ['notices', undefined],
  ['device.reportIntervalSec', '60'],
])('a hello with %s = %j is refused', (path, value) => {
  expect(() => parseHello(withField(box.hello(record), path, value))).toThrow('hello 格式错误');
});

test.each([
  ['models.1', (box.hello(record).models as unknown[])[0]],
  ['models.0.groupKey', 'constructor'],
  ['models.0.groupKey', 'two\nlines'],
  ['models.0.maxImages', 2.5],
  ['models.0.supportsImages', null],
  ['models.0.baseUrl', 'http://user:word@10.0.0.5/v1'],
  ['models.0.baseUrl', 'ftp://10.0.0.5/v1'],
  ['notices.0.title', ''],
])('an entry with %s = %j is odd, and the others stay', (path, value) => {
  const { odd } = parseHello(withField(box.hello(record), path, value));
  expect([...odd.models, ...odd.notices]).toHaveLength(1);
});

test('a model of another kind is neither offered nor odd', () => {
  const { catalog, odd } = parseHello(withField(box.hello(record), 'models.0.kind', 'embedding'));
  expect([catalog.items, odd.models]).toEqual([[], []]);
});

test.each([
  ['1.name', 'kb'],
  ['1.name', 'constructor'],
  ['1.displayName', null],
  ['1.secretEnv', null],
  ['1.type', 'docker'],
  ['1.url', 'file:///etc/passwd'],
  ['1.headers', { A: 1 }],
  ['0.requires', undefined],
  ['0.package.bytes', 0],
])('a service with %s = %j is odd, and the other stays', (path, value) => {
  const list = withField(box.hello(record).mcpServers, path, value);
  expect([parseMcp(list), oddServers(list)]).toMatchObject([{ length: 1 }, { length: 1 }]);
});

test.each([
  ['skills.0.size', 52_428_800, true],
  ['skills.0.sha256', 'A'.repeat(64), true],
  ['skills.0.size', 52_428_801, false],
  ['skills.0.url', 'http://elsewhere/api/v1/skills/minutes/1.0.0.zip', false],
  ['skills.0.minClientVersion', '1.0', false],
  ['skills.1', box.skillManifest(record).skills[0], false],
  ['skills', box.skillManifest({ ...record, skills: [sharedSkill('../up')] }).skills, false],
])('a skill with %s = %j: valid %s', (path, value, isValid) => {
  const manifest = withField(box.skillManifest(record), path, value);
  validateSkillManifest(manifest, 'B1');
  expect(readSkills(manifest).odd).toHaveLength(isValid ? 0 : 1);
});

test.each([
  ['boxSerialNumber', 'B2'],
  ['generatedAt', 'lately'],
  ['skills', null],
])('a skill manifest with %s = %j is refused', (path, value) => {
  expect(() => validateSkillManifest(withField(box.skillManifest(record), path, value), 'B1')).toThrow();
});

test.each([
  ['r0', { A: 'a' }],
  ['r1', {}],
  ['r1', { A: 1 }],
])('secrets of %s with %j are refused', (revision, values) => {
  expect(() => parseMcpSecrets({ revision, values }, 'r1', ['A'])).toThrow();
});

test('of the secrets only those are taken that are wanted', () => {
  expect(parseMcpSecrets({ revision: 'r1', values: { A: 'a', PATH: '/tmp' } }, 'r1', ['A'])).toEqual({ A: 'a' });
});

test.each([
  ['hardwareModel', '', true],
  ['hardwareModel', 'x'.repeat(1200), false],
  ['nonce', 'of another round', false],
  ['console.address', '10.0.0.6', false],
  ['console.port', '18500', false],
  ['network.ipMode', 'auto', false],
])('an announcement with another %s (%#)', (path, value, isAccepted) => {
  const sent = withField(box.announcement(record, discoverDatagram('abc')), path, value);
  expect(announcement(Buffer.from(JSON.stringify(sent)), '10.0.0.5', 'abc') !== undefined).toBe(isAccepted);
});

test('only a dotted address on the port of boxes is an address', () => {
  const typed = [' http://10.0.0.5:18500/ ', '10.0.0.5:80', 'box.local', '10.0.0.256', '10.0.0.05', '10.0.0.5/x'];
  expect(typed.flatMap((text) => parseBoxAddress(text) ?? [])).toEqual(['10.0.0.5']);
});

test('a message may have one mebibyte, and no byte more', async () => {
  const running = await runningBox('B1', { site: { name: '', location: null } });
  const read = () => fetchBoxJson({ address: running.address, path: HELLO_PATH, signal: new AbortController().signal });
  running.site.name = 'x'.repeat(1024 * 1024 - JSON.stringify(box.hello(running)).length);
  await expect(read()).resolves.toHaveProperty('serialNumber');
  running.site.name += 'x';
  await expect(read()).rejects.toThrow('manifest-invalid');
});
