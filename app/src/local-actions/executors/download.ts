/** Downloads a file from the web. The file is written only when all of it has arrived. */
import { errorCode } from '../../foundation/file-errors.ts';
import { answerInTime, readBodyLimited } from '../../foundation/limited-body.ts';
import { textOrJson } from '../../foundation/outside-values.ts';
import { liesHere } from '../../foundation/public-host.ts';
import { isPlatformAddress, requestOutside, type RequestOptions } from '../../platform/request.ts';
import { notes } from '../../shared/approval-notes.ts';
import { isWebAddress } from '../../shared/web-address.ts';
import type { Asked, KindRow } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { downloadTarget } from './file-targets.ts';
import {
  checkTarget,
  isUnseen,
  MAX_WRITE_BYTES,
  replacingNote,
  save,
  wantsOverwrite,
  writingTo,
} from './saving.ts';

const writing = writingTo(downloadTarget);
/** Actions whose approval card said that the file is new, so the owner didn't agree to replace a file. */
const shownAsNew = new WeakSet<OutboxAction>();

export const downloadFile: KindRow = {
  ...writing,
  async request(action) {
    const url = textOrJson(action.payload.url);
    const own_network = await isOnOwnNetwork(url);
    return { ...(await writing.request(action)), url, ...(own_network && { own_network }) };
  },
  subject: ({ request }) => `${request.url}\n→ ${request.path}`,

  async card(asked) {
    // if the download can't be saved, this fails before the owner is asked
    const replaces = isUnseen(asked) ? wantsOverwrite(asked) : await checkDownload(asked);
    if (!replaces && !isUnseen(asked)) shownAsNew.add(asked.action);
    return {
      note_keys: notes(
        Boolean(asked.request.own_network) && 'perm_own_network_note',
        replaces && replacingNote(asked),
      ),
    };
  },

  async execute(allowed) {
    const { url = '', own_network } = allowed.request;
    await checkDownload(allowed);
    // files of the platform may be loaded even if the platform runs on this computer, as during development
    const mayLeadHere = own_network || (isPlatformAddress(url) && (await liesHere(url)));
    const limits = mayLeadHere ? {} : outsideOnly;
    const { body, content_type } = await fetchWhole(url, allowed.signal, limits);
    await checkDownload(allowed); // checked again, because the target may have changed during the download
    allowed.signal.throwIfAborted();
    const saved = await save(allowed, body, { overwrite: wantsOverwrite(allowed) });
    return {
      ...saved,
      bytes: body.length,
      content_type,
      source_url: url,
      replaced_existing: !saved._local.created_new,
    };
  },
};

/** Addresses in the owner's own network, such as a router's page, need their own permission. */
const isOnOwnNetwork = async (url: string) =>
  isWebAddress(url) && !isPlatformAddress(url) && (await liesHere(url));

export async function checkStaysOutside(address: string) {
  if (!(await isOnOwnNetwork(address))) return;
  throw new Error(
    `${address} is in the owner's own network. Ask for that address itself, with download_file.`,
  );
}

/** Options that keep a request out of the owner's own network, also after a redirect. */
export const outsideOnly = { checkRedirect: checkStaysOutside, staysOutside: true };

/** Throws if the download can't be saved. Returns whether it would replace a file. */
async function checkDownload(asked: Asked) {
  if (!isWebAddress(asked.request.url ?? '')) throw new Error('only http(s) URLs can be downloaded');
  const replaces = await checkTarget(
    asked,
    'pass overwrite:true to replace that file, or give another file name',
  );
  if (replaces && shownAsNew.has(asked.action)) {
    throw new Error(
      `${asked.request.path} appeared after the owner was asked. Nothing was written. Ask again.`,
    );
  }
  return replaces;
}

/** Downloads a whole file. Also gives up on a server that never starts to answer. */
export async function fetchWhole(
  url: string,
  signal: AbortSignal,
  {
    idleTimeoutMs = 30_000,
    ...limits
  }: { idleTimeoutMs?: number } & Pick<RequestOptions, 'checkRedirect' | 'staysOutside'> = {},
) {
  try {
    const ask = (timed: AbortSignal) => requestOutside(url, { signal: timed, ...limits });
    const answer = await answerInTime(ask, signal, idleTimeoutMs);
    if (!answer.ok) {
      await answer.body?.cancel();
      throw new Error(`download failed: HTTP ${answer.status}`);
    }
    const body = await readBodyLimited(answer, MAX_WRITE_BYTES, { idleTimeoutMs });
    return { body, content_type: answer.headers.get('content-type') ?? '' };
  } catch (failure) {
    // a network error itself only says "fetch failed" or "terminated"; its cause names the problem
    if (!(failure instanceof TypeError && failure.cause instanceof Error)) throw failure;
    throw new Error(`download failed: ${failure.cause.message || errorCode(failure.cause)}`, {
      cause: failure,
    });
  }
}
