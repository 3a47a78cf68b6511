// Checks the addresses of captured applications. An address that contains a sign-in isn't accepted.

const CREDENTIAL = /token|password|secret|code|session|sessid|key/i;
/** A session at the end of the path, where some servers put it. */
const BESIDE_PATH = /;\w*sess(?:ion|id)\w*=[^/?#]*/i;

export const carriesCredential = (url: URL) =>
  Boolean(url.username || url.password) ||
  BESIDE_PATH.test(url.pathname) ||
  [...url.searchParams.keys()].some((key) => CREDENTIAL.test(key));

export function sourceUrl(address: string): URL {
  const url = new URL(address);
  if (!/^https?:$/.test(url.protocol) || url.username || url.password) throw new Error('invalid_source_url');
  if (carriesCredential(url)) throw new Error('credential_in_url');
  return url;
}

/** The address without the parts that contain a sign-in. */
export function withoutCredential(address: string): string {
  const url = new URL(address);
  for (const name of [...url.searchParams.keys()]) if (CREDENTIAL.test(name)) url.searchParams.delete(name);
  return url.href.replace(BESIDE_PATH, '');
}
