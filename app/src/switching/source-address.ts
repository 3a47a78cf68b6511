// Which addresses the captured application may be opened at: those that carry nobody's sign-in.

const CREDENTIAL = /token|password|secret|code|session|key/i;

export const carriesCredential = (url: URL) =>
  Boolean(url.username || url.password) || [...url.searchParams.keys()].some((key) => CREDENTIAL.test(key));

export function sourceUrl(address: string): URL {
  const url = new URL(address);
  if (!/^https?:$/.test(url.protocol) || url.username || url.password) throw new Error('invalid_source_url');
  if (carriesCredential(url)) throw new Error('credential_in_url');
  return url;
}
