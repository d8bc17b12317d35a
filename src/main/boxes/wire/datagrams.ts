import { isIPv4 } from 'node:net';
import type { BoxIpMode } from '../../../shared/boxes/discovered-box.ts';
import { isRecord, jsonOf } from '../../../shared/record.ts';
import { isFilled, isOneOf } from './fields.ts';
import { BOX_HTTP_PORT, PRODUCT, PROTOCOL_VERSION } from './protocol.ts';

const MAX_ANNOUNCE_BYTES = 1200;

/** What a box claims of itself. Only its hello proves it. */
export interface BoxAnnounce {
  serialNumber: string;
  address: string;
  ipMode: BoxIpMode;
  hardwareModel: string;
}

export function discoverDatagram(nonce: string): Buffer {
  return Buffer.from(JSON.stringify({ product: PRODUCT, type: 'discover', protocolVersion: PROTOCOL_VERSION, nonce }));
}

/** Nothing for a datagram that isn't its sender's answer to this round. */
export function announcement(datagram: Buffer, source: string, nonce: string): BoxAnnounce | undefined {
  const message = datagram.length <= MAX_ANNOUNCE_BYTES ? jsonOf(datagram.toString()) : undefined;
  if (!isRecord(message) || !isRecord(message.console) || !isRecord(message.network)) return undefined;
  const { product, type, protocolVersion, serialNumber, hardwareModel } = message;
  const { ipMode } = message.network;
  const isAnswer =
    product === PRODUCT && type === 'announce' && protocolVersion === PROTOCOL_VERSION && message.nonce === nonce;
  const namesItself = isIPv4(source) && message.console.address === source && message.console.port === BOX_HTTP_PORT;
  if (!isAnswer || !namesItself || !isFilled(serialNumber) || typeof hardwareModel !== 'string') return undefined;
  if (!isOneOf(['dhcp', 'static', 'unknown'], ipMode)) return undefined;
  return { serialNumber, address: source, ipMode, hardwareModel };
}
