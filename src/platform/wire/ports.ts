import type { Port } from '../types.ts';
import type { PortMessage } from './messages.ts';

interface Ports {
  open(id: number): Port;
  receive(message: PortMessage): void;
  /** The other side is gone: every port hears its end. */
  closeAll(): void;
}

/** The open ports of one document, the same on both sides of the wire. */
export function createPorts(send: (message: PortMessage) => void): Ports {
  const open = new Map<number, Port>();
  function end(id: number): void {
    const port = open.get(id);
    open.delete(id);
    port?.onClose?.();
  }
  return {
    open(id) {
      const port: Port = {
        post(value) {
          if (open.has(id)) send({ t: 'port', id, value });
        },
        close() {
          if (open.delete(id)) send({ t: 'shut', id });
        },
      };
      open.set(id, port);
      return port;
    },
    receive(message) {
      if (message.t === 'port') open.get(message.id)?.onMessage?.(message.value);
      else end(message.id);
    },
    closeAll() {
      for (const id of [...open.keys()]) end(id);
    },
  };
}
