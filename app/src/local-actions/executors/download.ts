/** A file from the web. Nothing is written before all of it has arrived. */
import { errorCode } from '../../foundation/file-errors.ts';
import { readBodyLimited } from '../../foundation/limited-body.ts';
import { asText } from '../../foundation/outside-values.ts';
import { requestOutside } from '../../platform/request.ts';
import { isWebAddress } from '../../shared/web-address.ts';
import type { Asked, KindRow } from '../kind-row.ts';
import { downloadTarget } from './file-targets.ts';
import { checkTarget, MAX_WRITE_BYTES, save, wantsOverwrite, writingTo } from './saving.ts';

export const downloadFile: KindRow = {
  ...writingTo(downloadTarget),
  request: ({ payload }) => ({ path: downloadTarget(payload), url: asText(payload.url) }),
  subject: ({ request }) => `${request.url}\n→ ${request.path}`,

  async card(asked) {
    await checkDownload(asked); // the owner is not asked in vain
    return {};
  },

  async execute(allowed) {
    const { url = '' } = allowed.request;
    await checkDownload(allowed);
    const { body, content_type } = await fetchWhole(url, allowed.signal);
    await checkDownload(allowed); // a transfer takes its time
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

async function checkDownload(asked: Asked) {
  if (!isWebAddress(asked.request.url ?? '')) throw new Error('only http(s) URLs can be downloaded');
  await checkTarget(asked, 'pass overwrite:true to replace that file, or give another file name');
}

/** Every other write waits for a download, so a server that never begins its answer counts as stalled too. */
export async function fetchWhole(url: string, signal: AbortSignal, idleTimeoutMs = 30_000) {
  const silence = new AbortController();
  const deadline = setTimeout(
    () => silence.abort(new DOMException('transfer stalled', 'TimeoutError')),
    idleTimeoutMs,
  );
  try {
    const answer = await requestOutside(url, { signal: AbortSignal.any([signal, silence.signal]) });
    clearTimeout(deadline);
    if (!answer.ok) {
      await answer.body?.cancel();
      throw new Error(`download failed: HTTP ${answer.status}`);
    }
    const body = await readBodyLimited(answer, MAX_WRITE_BYTES, { idleTimeoutMs });
    return { body, content_type: answer.headers.get('content-type') ?? '' };
  } catch (failure) {
    // the network's own failures say no more than "fetch failed" or "terminated"
    if (!(failure instanceof TypeError && failure.cause instanceof Error)) throw failure;
    throw new Error(`download failed: ${failure.cause.message || errorCode(failure.cause)}`, {
      cause: failure,
    });
  } finally {
    clearTimeout(deadline);
  }
}
