// Loads files, such as styles and pictures, that a captured application keeps on another site.
import { liesHere } from '../foundation/public-host.ts';
import { requestOutside } from '../platform/request.ts';

const FETCH_MS = 20_000;

/** Loads a file for the application at `source`. An application on the internet mustn't reach the local network. */
export async function fetchOutside(address: string, source: string): Promise<Response> {
  if (!/^https?:$/.test(new URL(address).protocol)) throw new Error('invalid_asset_url');
  const staysOutside = !(await liesHere(source));
  if (staysOutside && (await liesHere(address))) throw new Error('private_asset_address');
  return requestOutside(address, { follow: false, staysOutside, signal: AbortSignal.timeout(FETCH_MS) });
}
