/** The only build of the encoder that this app may install, described in a file that only releases have. */
import { fileURLToPath } from 'node:url';
import { readJson } from '../../foundation/json-file.ts';
import { asFields, asList, asNumber, textOrJson } from '../../foundation/outside-values.ts';

export interface PinnedBuild {
  version: string;
  /** Addresses of the same archive, in the order in which they are tried. */
  urls: string[];
  sha256: string;
  bytes: number;
}

export function pinnedBuild(): PinnedBuild | undefined {
  const file = fileURLToPath(new URL('encoder-build.json', import.meta.url));
  const { version, urls, sha256, bytes } = asFields(readJson(file));
  const pinned = {
    version: textOrJson(version),
    urls: asList(urls).map(textOrJson),
    sha256: textOrJson(sha256),
    bytes: asNumber(bytes),
  };
  return pinned.urls.length && /^[\da-f]{64}$/.test(pinned.sha256) && pinned.bytes > 0 ? pinned : undefined;
}
