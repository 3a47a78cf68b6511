import { setImmediate as nextTurn } from 'node:timers/promises';

/** A multiple of three, so that the pieces join without padding. */
const BYTES_AT_ONCE = 3 * 256 * 1024;

/** Written piece by piece: a long clip must not hold up everything else. */
export async function dataAddress(type: string, bytes: Buffer): Promise<string> {
  let address = `data:${type};base64,`;
  for (let at = 0; at < bytes.length; at += BYTES_AT_ONCE) {
    if (at) await nextTurn();
    address += bytes.toString('base64', at, at + BYTES_AT_ONCE);
  }
  return address;
}
