// Files that a captured application draws with, but keeps on another site.
import { lookup } from 'node:dns/promises';
import { isPrivateHost } from '../foundation/public-host.ts';
import { requestOutside } from '../platform/request.ts';

const FETCH_MS = 20_000;

/** On this computer or in the network around it, also when only its name's address says so. */
async function liesHere(address: string): Promise<boolean> {
  const { hostname } = new URL(address);
  if (isPrivateHost(hostname)) return true;
  const found = await lookup(hostname, { all: true }).catch(() => []);
  return found.some((one) => isPrivateHost(one.address));
}

/** A page on the internet may not reach, through us, what only this computer sees; an application that lies here may. */
export async function fetchOutside(address: string, source: string): Promise<Response> {
  if (!/^https?:$/.test(new URL(address).protocol)) throw new Error('invalid_asset_url');
  if ((await liesHere(address)) && !(await liesHere(source))) throw new Error('private_asset_address');
  return requestOutside(address, { follow: false, signal: AbortSignal.timeout(FETCH_MS) });
}
