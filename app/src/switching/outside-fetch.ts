// Files that a captured application draws with, but keeps on another site.
import { liesHere } from '../foundation/public-host.ts';
import { requestOutside } from '../platform/request.ts';

const FETCH_MS = 20_000;

/** A page on the internet may not reach, through us, what only this computer sees; an application that lies here may. */
export async function fetchOutside(address: string, source: string): Promise<Response> {
  if (!/^https?:$/.test(new URL(address).protocol)) throw new Error('invalid_asset_url');
  const staysOutside = !(await liesHere(source));
  if (staysOutside && (await liesHere(address))) throw new Error('private_asset_address');
  return requestOutside(address, { follow: false, staysOutside, signal: AbortSignal.timeout(FETCH_MS) });
}
