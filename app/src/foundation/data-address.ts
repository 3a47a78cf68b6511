import { setImmediate as nextTurn } from 'node:timers/promises';

/** A multiple of three, so that the base64 pieces join without padding. */
const BYTES_AT_ONCE = 3 * 256 * 1024;

/** The bytes as a `data:` address. Encoded piece by piece, so that a long video doesn't block the process. */
export async function dataAddress(type: string, bytes: Buffer): Promise<string> {
  let address = `data:${type};base64,`;
  for (let at = 0; at < bytes.length; at += BYTES_AT_ONCE) {
    if (at) await nextTurn();
    address += bytes.toString('base64', at, at + BYTES_AT_ONCE);
  }
  return address;
}
