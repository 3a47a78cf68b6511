/**
 * Serves the files of a local page that an agent views, if the policy allows them. The hidden browser doesn't open them
 * by "file://" addresses, because the app couldn't check such requests.
 */
import { openAsBlob } from 'node:fs';
import { stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { contentTypeOf } from '../../foundation/content-type.ts';
import { isReallyInside, realPath } from '../../foundation/real-path.ts';
import { decide, requiresSeparateApproval } from '../../permissions/decision.ts';
import { placeToOpen, type Asked } from '../kind-row.ts';

export type ReadRule = (file: string, as: { frame: boolean }) => boolean;

const SNIFFED_BYTES = 1024 * 1024;

/**
 * Allows a page to load files that the policy allows without asking, and other files in the page's folder. A frame
 * can't show the latter: the picture that the agent gets of the page could otherwise show any document in the folder.
 */
export function readRule(asked: Asked): ReadRule {
  const { url, ...approved } = asked.request;
  const ownFolder = url ? undefined : dirname(placeToOpen(asked));
  return (path, { frame }) => {
    const reading = { ...approved, path };
    const verdict = decide(reading);
    if (verdict.decision === 'deny' || verdict.protected) return false;
    if (verdict.decision === 'allow') return true;
    if (frame || !ownFolder) return false;
    return isReallyInside(path, ownFolder) && !requiresSeparateApproval(reading, approved);
  };
}

/** Which servers on this computer a page may show: only those that the agent may view without asking. */
export function viewRule({ request: { path: _, ...approved } }: Asked) {
  return (url: string) => decide({ ...approved, url }).decision === 'allow';
}

/** The real path of the file that a served address names; undefined if the page may not read it. */
export function readablePlace(address: string, frame: boolean, mayRead: ReadRule): string | undefined {
  try {
    const place = realPath(fileURLToPath(`file://${new URL(address).pathname}`));
    return mayRead(place, { frame }) ? place : undefined;
  } catch {
    return undefined; // the address names no file
  }
}

/** Answers 403 for refused files and 404 for what isn't a readable file. */
export async function servePageFile({ url, headers: sent }: Request, mayRead: ReadRule): Promise<Response> {
  const place = readablePlace(url, /frame$/.test(sent.get('sec-fetch-dest') ?? ''), mayRead);
  if (!place) return new Response(null, { status: 403 });
  const file = await plainFile(place);
  if (!file) return new Response(null, { status: 404 });

  const type = contentTypeOf(new URL(url).pathname);
  const headers = {
    'content-type': type.startsWith('text/') && (await isUtf8(file)) ? `${type}; charset=utf-8` : type,
    'content-length': String(file.size),
    'referrer-policy': 'no-referrer', // the address contains the path on the owner's computer
  };
  return new Response(file, { headers });
}

async function plainFile(path: string): Promise<Blob | undefined> {
  try {
    return (await stat(path)).isFile() ? await openAsBlob(path) : undefined;
  } catch {
    return undefined;
  }
}

/** Whether a file is UTF-8 text, which the browser must be told. Pages must name any other encoding themselves. */
async function isUtf8(file: Blob): Promise<boolean> {
  try {
    const beginning = await file.slice(0, SNIFFED_BYTES).arrayBuffer();
    new TextDecoder('utf-8', { fatal: true }).decode(beginning, { stream: true });
    return true;
  } catch {
    return false;
  }
}
