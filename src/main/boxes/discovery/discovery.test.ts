/*
 * Plays discovery through without a real network: route tables come in as text, while sockets,
 * probes and the list of interfaces are fakes. One group of tests drives the UDP sweep on a fake
 * clock and checks whom it asks, and when. The other runs whole rounds of discover with invented
 * announcements and looks at the rows and the selected box.
 */
import type { Socket } from 'node:dgram';
import { EventEmitter } from 'node:events';
import { afterEach, expect, test, vi } from 'vitest';
import { announcement, hello } from '../../../../peers/box/messages.ts';
import { boxRecord } from '../../../../peers/box/record.ts';
import { parseHello } from '../wire/hello.ts';
import { selectInterface } from './default-route.ts';
import { createDiscovery, type DiscoveryDeps } from './discovery.ts';
import { type Interfaces, udpDiscoveryBudgetMs } from './networks.ts';
import { discoverUdp } from './udp-sweep.ts';

const at = (address: string, netmask = '255.255.255.0') => [{ family: 'IPv4', internal: false, address, netmask }];
const interfaces = {
  eth: at('10.0.0.9'),
  wifi: at('172.16.5.9', '255.255.0.0'),
  vpn: at('100.64.0.1', '255.255.255.255'),
};

afterEach(() => void vi.useRealTimers());

// The second case is a tie at metric 0. In the third, a route without an interface spoils the good
// one beside it. On Windows vpn wins with 5 against 25, matched by its address.
test.each<[NodeJS.Platform, string, string[]]>([
  ['linux', 'default via 10.0.0.1 dev eth metric 100\ndefault via 172.16.0.1 dev wifi metric 600\n', ['eth']],
  ['linux', 'default dev eth\ndefault dev wifi\n', []],
  ['linux', 'default proto static\ndefault dev eth metric 5\n', []],
  ['linux', '', []],
  ['darwin', '    gateway: 172.16.0.1\n  interface: wifi\n', ['wifi']],
  [
    'win32',
    '     0.0.0.0    0.0.0.0   On-link    100.64.0.1     5\r\n  0.0.0.0  0.0.0.0  10.0.0.1  10.0.0.9  25\r\n',
    ['vpn'],
  ],
])('the interface to sweep on %s (%#)', (platform, output, names) => {
  expect(Object.keys(selectInterface(platform, output, interfaces).unicastInterfaces)).toEqual(names);
});

/** A network without a wire, on which a box hears only what is sent to `heardAt`. */
async function sweep(heardAt: string, unicastInterfaces: Interfaces = { eth: interfaces.eth }) {
  vi.useFakeTimers({ now: 0 });
  const sent: { to: string; time: number }[] = [];
  let open = 0;
  function openSocket() {
    const socket = new EventEmitter();
    open += 1;
    return Object.assign(socket, {
      bind: (_: number, __: string, done: () => void) => setTimeout(done),
      setBroadcast() {},
      close: () => (open -= 1),
      send(datagram: Buffer, _: number, to: string) {
        sent.push({ to, time: Date.now() });
        const answer = Buffer.from(JSON.stringify(announcement(boxRecord('10.0.0.200', 'B1'), datagram)));
        if (to === heardAt) setTimeout(() => socket.emit('message', answer, { address: '10.0.0.200' }));
      },
    }) as unknown as Socket;
  }
  // The end time is taken inside then, because the clock may run on before the result is awaited.
  const ended = discoverUdp({ interfaces, unicastInterfaces, openSocket }).then((heard) => ({
    heard,
    time: Date.now(),
  }));
  await vi.runAllTimersAsync();
  expect(open).toBe(0);
  // Datagrams must lie at least 10 ms apart. The -10 stands in as predecessor of the first one, so
  // a send at time 0 passes.
  expect(sent.filter(({ time }, index) => time - (sent[index - 1]?.time ?? -10) < 10)).toEqual([]);
  return { ...(await ended), targets: sent.map(({ to }) => to) };
}

test('a box that hears the broadcast ends the search after two seconds, and nobody is asked singly', async () => {
  const { heard, time, targets } = await sweep('10.0.0.255');
  expect([heard.length, time]).toEqual([1, 2000]);
  expect(targets).toEqual(Array(3).fill(['255.255.255.255', '10.0.0.255', '255.255.255.255', '172.16.255.255']).flat());
});

test('where broadcasts are lost, the other hosts of the default route are asked, and only those', async () => {
  const { heard, time, targets } = await sweep('10.0.0.200');
  // The fallback starts at 2000 ms, 253 hosts at 10 ms each take 2530, and the last answer gets
  // 500: together 5030. The 253 are the 254 hosts of the /24 less this machine.
  expect([heard.length, time]).toEqual([1, 5030]);
  expect(new Set(targets.slice(12).filter((to) => to.startsWith('10.0.0.') && to !== '10.0.0.9')).size).toBe(253);
  expect(targets).toHaveLength(12 + 253);
  expect((await sweep('10.0.0.200', {})).heard).toEqual([]);
  expect(udpDiscoveryBudgetMs({ vpn: interfaces.vpn }, {})).toBe(0);
});

function search(announced: [address: string, serial: string][], probe: DiscoveryDeps['probe']) {
  return createDiscovery(
    { distribution: 'offline' },
    {
      probe,
      listInterfaces: () => interfaces,
      selectInterfaces: async () => ({ status: 'unavailable', interfaces, unicastInterfaces: {} }),
      sweep: async () =>
        announced.map(([address, serialNumber]) => ({ address, serialNumber, ipMode: 'dhcp', hardwareModel: '' })),
    },
  ).discover({ allowBroadcast: true, remembered: { address: '10.0.0.1', serialNumber: 'OLD' } });
}

test('a row for each serial: the remembered one first, under its best address, and an impostor refused', async () => {
  const serials: Record<string, string> = { '10.0.0.1': 'X', '9.9.9.9': 'OLD', '10.0.0.30': 'OLD', '10.0.0.4': 'X' };
  const announced: [string, string][] = [
    ['9.9.9.9', 'OLD'],
    ['10.0.0.30', 'OLD'],
    ['10.0.0.10', 'GONE'],
    ['10.0.0.4', 'B4'],
  ];
  const { rows, selected } = await search(announced, async (address) =>
    serials[address] ? { hello: parseHello(hello(boxRecord(address, serials[address]))) } : { failure: 'unreachable' },
  );
  expect(rows).toMatchObject([
    { serialNumber: 'OLD', addresses: ['10.0.0.30', '9.9.9.9'], previous: true, addressChanged: true, state: 'ready' },
    { serialNumber: 'B4', connectionError: 'identity-mismatch' },
    { serialNumber: 'GONE', connectionError: 'unreachable' },
  ]);
  expect(selected?.hello.serialNumber).toBe('OLD');
});

test('a flood of silent announcers holds 64 connections, for one round', async () => {
  vi.useFakeTimers({ now: 0 });
  const flood = Array.from({ length: 200 }, (_, index): [string, string] => [`10.0.1.${index}`, `S${index}`]);
  // Answers only when its time limit is up, so each connection stays occupied for the rest of the
  // round.
  const silent: DiscoveryDeps['probe'] = (_, { timeoutMs }) =>
    new Promise((done) => setTimeout(done, timeoutMs, { failure: 'unreachable' }));
  const result = search(flood, silent);
  await vi.runAllTimersAsync();
  // One probe for the remembered box and 63 lanes make 64 rows. The other 137 announcements get
  // their turn after the round's 3000 ms have passed, and leave no row.
  expect((await result).rows).toHaveLength(64);
  expect(Date.now()).toBeLessThan(3100);
});
