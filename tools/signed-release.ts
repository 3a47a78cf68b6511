// A release is an archive of the app's code, pages and words (the payload), a manifest with the archive's digest, and a
// signature of the manifest.
import { createPrivateKey, createPublicKey, generateKeyPairSync, sign } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { zipSync } from 'fflate';
import { sha256 } from '../app/src/foundation/file-digest.ts';
import {
  CONTENT_DIGEST,
  contentDigest,
  PAYLOAD_ENTRY,
  payloadFiles,
} from '../app/src/loader/payload-archive.ts';
import { versionFolder } from '../app/src/loader/staged-state.ts';
import {
  checkPayload,
  manifestText,
  verifyManifest,
  type UpdateKey,
  type UpdateManifest,
} from '../app/src/loader/update-verify.ts';

export type Files = Record<string, string | Uint8Array>;

/** A new private key in PEM format. */
export const newPrivateKey = () =>
  String(generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }));

export function publicEntry(privateKey: string): UpdateKey {
  const der = createPublicKey(privateKey).export({ type: 'spki', format: 'der' });
  return { id: sha256(der).slice(0, 12), spki: der.toString('base64') };
}

export function filesIn(folder: string): Files {
  const paths = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
  return Object.fromEntries(
    paths.sort().map((path) => [relative(folder, path).replaceAll(sep, '/'), readFileSync(path)]),
  );
}

/** Writes the folder `<releases>/<version>/`, with the same files as a version that the updater has downloaded. */
export function writeRelease(
  releases: string,
  files: Files,
  privateKey: string,
  fields: Pick<UpdateManifest, 'version'> & Partial<UpdateManifest>,
) {
  const bytesOf = (content: Files[string]) => (typeof content === 'string' ? Buffer.from(content) : content);
  const digest = contentDigest(Object.keys(files), (name) => bytesOf(files[name]!));
  const entries = Object.entries({ ...files, [CONTENT_DIGEST]: digest });
  const archive = zipSync(Object.fromEntries(entries.map(([name, it]) => [name, bytesOf(it)])));
  const manifest = manifestText({ ...fields, sha256: sha256(archive), size: archive.length });
  const release = versionFolder(releases, fields.version);
  mkdirSync(release.dir, { recursive: true });
  writeFileSync(release.archive, archive);
  writeFileSync(release.manifest, manifest);
  writeFileSync(
    release.signature,
    sign(null, Buffer.from(manifest), createPrivateKey(privateKey)).toString('base64'),
  );
  return release;
}

/** Throws when a loader with these keys would refuse the release. */
export function checkRelease(release: ReturnType<typeof versionFolder>, keys: UpdateKey[]) {
  const text = (file: string) => readFileSync(file, 'utf8');
  const archive = readFileSync(release.archive);
  checkPayload(verifyManifest(text(release.manifest), text(release.signature), keys), archive);
  if (!payloadFiles(archive).has(PAYLOAD_ENTRY)) throw new Error('the payload has no entry');
}
