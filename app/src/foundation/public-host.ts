/**
 * Tells addresses on the internet from those of this computer and the local network. Agents and web pages may only lead
 * the app into the local network if the owner has allowed it. Check each address and redirect with `liesHere`, and send
 * the request with `staysOutside`.
 */
import { lookup as lookupByCallback } from 'node:dns';
import { lookup } from 'node:dns/promises';
import { BlockList, isIP, type LookupFunction } from 'node:net';

const privateNetworks = new BlockList();
for (const [address, prefix] of [
  ['0.0.0.0', 32],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10], // used inside providers' networks and by private networks
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
] as const)
  privateNetworks.addSubnet(address, prefix, 'ipv4'); // covers the same addresses written as IPv6
for (const [address, prefix] of [
  ['::', 127],
  ['fc00::', 7],
  ['fe80::', 10],
] as const)
  privateNetworks.addSubnet(address, prefix, 'ipv6');

/** Whether a host is this computer or in the local network: a name or an IP address, also in brackets. */
export function isPrivateHost(host: string): boolean {
  const name = host.toLowerCase().replace(/^\[|\]$|\.+$/g, '');
  const version = isIP(name);
  if (version) return privateNetworks.check(name, version === 6 ? 'ipv6' : 'ipv4');
  return name === 'localhost' || /\.(local|localhost|internal)$/.test(name);
}

/** Whether a web address leads to this computer or the local network. Also looks up the IP addresses of its host. */
export async function liesHere(address: string): Promise<boolean> {
  const { hostname } = new URL(address);
  if (isPrivateHost(hostname)) return true;
  const found = await lookup(hostname, { all: true }).catch(() => []);
  return found.some((one) => isPrivateHost(one.address));
}

/** Checks the address again when the connection is made: a name's address may have changed since the first check. */
export const lookupOutside: LookupFunction = (name, options, answer) =>
  lookupByCallback(name, { ...options, all: true }, (failure, found) => {
    if (failure) return answer(failure, []);
    if (found.some((one) => isPrivateHost(one.address)))
      return answer(new Error(`${name} lies in the owner's own network`), []);
    const [first] = found;
    return options.all || !first ? answer(null, found) : answer(null, first.address, first.family);
  });

export type IsPublic = (address: string) => boolean;

export const isPublicAddress: IsPublic = (address) => {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return protocol === 'https:' && !isPrivateHost(hostname);
};
