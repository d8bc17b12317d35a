import { networkInterfaces } from 'node:os';

const LOOK_EVERY_MS = 5000;

const ownAddresses = () => Object.values(networkInterfaces()).flatMap((own) => own?.map((it) => it.address) ?? []);

/**
 * Notices what kills a line without a word: this computer has slept, or lost an address. Silence alone says nothing: on a
 * narrow line an answer waits behind whatever else travels there, such as a picture.
 */
export function watchForUpheaval() {
  let addresses = ownAddresses();
  let lookedAt = Date.now();
  let happened = false;

  function look(): void {
    const present = ownAddresses();
    const hasSlept = Date.now() - lookedAt > 2 * LOOK_EVERY_MS;
    happened ||= hasSlept || addresses.some((address) => !present.includes(address));
    addresses = present;
    lookedAt = Date.now();
  }
  const timer = setInterval(look, LOOK_EVERY_MS).unref();

  return {
    hasHappened(): boolean {
      look();
      return happened;
    },
    /** The line has outlived it. */
    forget(): void {
      happened = false;
    },
    end: () => clearInterval(timer),
  };
}
