/*
 * Sends one discovery datagram from a socket on each usable own address and gathers the
 * announcements that come back. Broadcasts are repeated at set times; if nothing was heard by the
 * fallback time, single hosts are asked, and the budget ends the search at the latest. The sockets
 * share one paced queue, and a sender's `isBound` decides whether its datagrams still go out.
 * Whatever ends the search passes through `end`, which releases timers, queue and sockets before
 * it resolves.
 */
import { randomBytes } from 'node:crypto';
import { createSocket, type Socket } from 'node:dgram';
import { announcement, type BoxAnnounce, discoverDatagram } from '../wire/datagrams.ts';
import { BOX_UDP_PORT } from '../wire/protocol.ts';
import {
  BROADCAST_TIMES_MS,
  directedBroadcast,
  FALLBACK_MS,
  type Interfaces,
  prefixOf,
  SEND_INTERVAL_MS,
  sweptHosts,
  udpDiscoveryBudgetMs,
  usableAddresses,
} from './networks.ts';

interface UdpSweep {
  interfaces: Interfaces;
  /**
   * Only sockets on these addresses ask host by host; the others just broadcast.
   */
  unicastInterfaces: Interfaces;
  signal?: AbortSignal;
  /** Once for each serial and address, as soon as it is heard. */
  onAnnouncement?: (announced: BoxAnnounce) => void;
  openSocket?: () => Socket;
}

interface Sender {
  socket: Socket;
  address: string;
  broadcast?: string;
  /**
   * False before the bind and after the close, so that waiting datagrams of such a socket are
   * dropped.
   */
  isBound: boolean;
}

/** Calls out on every network, and where nobody answers asks host by host. What was heard; nothing when cancelled. */
export function discoverUdp(sweep: UdpSweep): Promise<BoxAnnounce[]> {
  const { interfaces, unicastInterfaces, signal, onAnnouncement, openSocket = () => createSocket('udp4') } = sweep;
  const budget = udpDiscoveryBudgetMs(interfaces, unicastInterfaces);
  if (signal?.aborted || budget === 0) return Promise.resolve([]);

  const { promise, resolve } = Promise.withResolvers<BoxAnnounce[]>();
  // One nonce for the whole search: it goes into the datagram and to the reader of each answer.
  const nonce = randomBytes(8).toString('hex');
  const unicast = new Set(usableAddresses(unicastInterfaces).map(({ address }) => address));
  const heard = new Map<string, BoxAnnounce>();
  const senders = new Set<Sender>();
  const queue = createPacedQueue(discoverDatagram(nonce));

  function open(address: string, broadcast: string | undefined): void {
    const sender: Sender = { socket: openSocket(), address, broadcast, isBound: false };
    // Listed before the bind, so that an error while binding finds the sender and closes it.
    senders.add(sender);
    sender.socket.on('error', () => close(sender));
    sender.socket.on('message', (datagram, source) => hear(announcement(datagram, source.address, nonce)));
    sender.socket.bind(0, address, () => {
      // The sender may have been closed before this callback runs; then it stays unbound and calls
      // nobody.
      sender.isBound = senders.has(sender);
      if (broadcast) quietly(() => sender.socket.setBroadcast(true));
      callOut(sender);
    });
  }

  function close(sender: Sender): void {
    sender.isBound = false;
    // The delete succeeds once, so an error and the end of the search can't both close the socket.
    if (senders.delete(sender)) quietly(() => sender.socket.close());
  }

  function hear(announced: BoxAnnounce | undefined): void {
    if (!announced) return;
    // A box with two addresses is reported twice, but its answers to repeated broadcasts are not.
    const key = `${announced.address} ${announced.serialNumber}`;
    if (heard.has(key)) return;
    heard.set(key, announced);
    onAnnouncement?.(announced);
  }

  function callOut(sender: Sender): void {
    if (!sender.broadcast || !sender.isBound) return;
    queue.add(sender, '255.255.255.255');
    queue.add(sender, sender.broadcast);
  }

  function askEachHost(): void {
    const able = [...senders].filter(({ isBound, address }) => isBound && unicast.has(address));
    for (const host of sweptHosts(interfaces, unicastInterfaces)) {
      // Asked from the own address with the same prefix; a host that no bound socket shares a
      // prefix with is skipped.
      const sender = able.find(({ address }) => prefixOf(address) === prefixOf(host));
      if (sender) queue.add(sender, host);
    }
  }

  // Runs once: it removes the listener and the timers that could call it again. After an abort,
  // even what was heard is withheld.
  function end(): void {
    signal?.removeEventListener('abort', end);
    for (const timer of timers) clearTimeout(timer);
    queue.clear();
    for (const sender of senders) close(sender);
    resolve(signal?.aborted ? [] : [...heard.values()]);
  }

  // The first broadcast time is left out because each socket calls out as soon as it is bound. At
  // the fallback time one heard box is enough to end; otherwise the budget's timer stays to do it.
  const timers = [
    ...BROADCAST_TIMES_MS.slice(1).map((at) => setTimeout(() => senders.forEach(callOut), at)),
    setTimeout(() => (heard.size > 0 ? end() : askEachHost()), FALLBACK_MS),
    setTimeout(end, budget),
  ];
  signal?.addEventListener('abort', end);
  for (const own of usableAddresses(interfaces)) {
    const broadcast = directedBroadcast(own);
    if (broadcast || unicast.has(own.address)) quietly(() => open(own.address, broadcast));
  }
  return promise;
}

/** One queue for all sockets: a burst of datagrams is what switches drop and guards report. */
function createPacedQueue(datagram: Buffer) {
  const waiting: { sender: Sender; to: string }[] = [];
  let pause: NodeJS.Timeout | undefined;

  function sendNext(): void {
    pause = undefined;
    let next = waiting.shift();
    // Datagrams of closed senders are dropped in one go, without costing a pause each.
    while (next && !next.sender.isBound) next = waiting.shift();
    if (!next) return;
    const { sender, to } = next;
    // With a callback, a host that can't be reached isn't an error of the whole socket.
    quietly(() => sender.socket.send(datagram, BOX_UDP_PORT, to, () => {}));
    pause = setTimeout(sendNext, SEND_INTERVAL_MS);
  }

  return {
    add(sender: Sender, to: string): void {
      waiting.push({ sender, to });
      // While a pause runs, the timer takes the next datagram; only an idle queue sends at once.
      if (!pause) sendNext();
    },
    clear(): void {
      waiting.length = 0;
      clearTimeout(pause);
    },
  };
}

function quietly(step: () => void): void {
  try {
    step();
  } catch {
    // One interface that refuses must not end the search on the others.
  }
}
