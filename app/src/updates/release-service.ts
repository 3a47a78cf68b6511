/** The updater's requests to the platform, which need no session. The functions here don't verify the answers. */
import { errorCode } from '../foundation/file-errors.ts';
import { readBodyLimited } from '../foundation/limited-body.ts';
import { asFields, asList, textOrJson, type Fields } from '../foundation/outside-values.ts';
import { isCount, isDigest, isVersion } from '../loader/update-verify.ts';
import { apiBase } from '../platform/address.ts';
import { messageOf } from '../shared/error-mark.ts';
import type { FullInstallOffer } from '../shared/records/update.ts';
import { linesOf } from './release-notes.ts';
import { isAboveRunning } from './update-status.ts';

const LONGEST_ANSWER = 1024 * 1024;
export const PAYLOAD_ROUTE = /^\/api\/desktop\/releases\/\d{1,6}\.\d{1,6}\.\d{1,6}\/payload$/;

export interface RequestLimits {
  signal: AbortSignal;
  /** The longest wait for the beginning of an answer, and for each piece of its body. */
  timeoutMs: number;
}

export async function askForRelease(question: Record<string, string>, limits: RequestLimits) {
  const query = new URLSearchParams({ ...question, platform: process.platform, arch: process.arch });
  const response = await request(`/api/desktop/releases/latest?${query}`, limits);
  if (!response.ok) throw new Error(`update check failed (${response.status})`);
  const body = await readBodyLimited(response, LONGEST_ANSWER, { idleTimeoutMs: limits.timeoutMs });
  const answer = asFields(JSON.parse(body.toString()));
  return {
    policy: readPolicy(answer),
    latest: textOrJson(answer['latest']),
    update: answer['update'] ? readUpdate(asFields(answer['update'])) : null,
  };
}

export type OfferedUpdate = ReturnType<typeof readUpdate>;

function readUpdate(update: Fields) {
  const { version, notes, needs_full_install, manifest, signature, payload_url } = update;
  return {
    shown: { version: textOrJson(version), notes: linesOf(asList(notes)), ...fullInstallOf(update) },
    needsFullInstall: Boolean(needs_full_install),
    manifest: textOrJson(manifest),
    signature: textOrJson(signature),
    payloadPath: textOrJson(payload_url),
  };
}

/** Reads which versions are still supported. Ignores invalid values, which could lock the owner out. */
function readPolicy({ required, min_supported, installer }: Fields) {
  const named = asFields(installer);
  return {
    required: required === true && isAboveRunning(min_supported),
    min_supported: isVersion(min_supported) ? min_supported : '',
    installer:
      named === installer
        ? fullInstallOf({
            download_url: named['url'],
            installer_version: named['version'],
            installer_sha256: named['sha256'],
            installer_size: named['size'],
          })
        : null,
  };
}

function fullInstallOf(fields: Fields): FullInstallOffer {
  const { installer_version: version, installer_size: size } = fields;
  const url = textOrJson(fields['download_url']);
  const digest = textOrJson(fields['installer_sha256']).toLowerCase();
  return {
    download_url: /^https:\/\//i.test(url) || localServer(url) ? url : '',
    installer_version: isVersion(version) ? version : '',
    installer_sha256: isDigest(digest) ? digest : '',
    installer_size: isCount(size) ? size : 0,
  };
}

const localServer = (url: string) =>
  /^http:\/\/(127\.0\.0\.1|localhost)(:\d+)?$/i.test(apiBase()) && url.startsWith(`${apiBase()}/`);

/** Downloads an update's archive. `size` is the size in the signed manifest; a longer answer is refused. */
export async function download(
  path: string,
  size: number,
  limits: RequestLimits,
  onProgress: (share: number) => void,
): Promise<Buffer> {
  const { ok, status, headers, body } = await request(path, limits);
  if (!ok || !body) throw new Error(`download failed (${status})`);
  const isCompressed = (headers.get('content-encoding') || 'identity').toLowerCase() !== 'identity';
  const declared = Number(headers.get('content-length'));
  if (!isCompressed && declared && declared !== size)
    throw new Error('the server offers a different size than the signed one');
  try {
    // the answer's headers are left out, since their content length may be that of a compressed answer
    return await readBodyLimited(new Response(body), size, {
      idleTimeoutMs: limits.timeoutMs,
      onProgress: (received) => onProgress(Math.min(received / size, 0.99)),
    });
  } catch (failure) {
    if (errorCode(failure) === 'too_large') throw new Error('the download is larger than the signed size');
    throw failure;
  }
}

async function request(path: string, { signal, timeoutMs }: RequestLimits) {
  const own = new AbortController();
  signal.throwIfAborted();
  signal.addEventListener('abort', () => own.abort(signal.reason));
  const deadline = setTimeout(() => own.abort(new Error('update server did not answer in time')), timeoutMs);
  try {
    return await fetch(apiBase() + path, { redirect: 'error', signal: own.signal });
  } catch (failure) {
    // a refused redirect is named only by the cause: "fetch failed" would sound like a lost connection
    const { cause } = asFields(failure);
    throw /redirect/.test(messageOf(cause)) ? cause : failure;
  } finally {
    clearTimeout(deadline);
  }
}
