/** The files behind a viewed page. A browser opens none by itself here: each is judged, and then served to it. */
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
 * What the policy allows outright, and what the page needs from its own folder. Not in a frame, though: that would put
 * any document of the folder into the picture.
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

/** What a page may show of this computer's servers: no more than the agent could look at by itself. */
export function viewRule({ request: { path: _, ...approved } }: Asked) {
  return (url: string) => decide({ ...approved, url }).decision === 'allow';
}

/**
 * The real place behind a served address, whose path is the whole path of a file address; undefined when the page may
 * not read it.
 */
export function readablePlace(address: string, frame: boolean, mayRead: ReadRule): string | undefined {
  try {
    const place = realPath(fileURLToPath(`file://${new URL(address).pathname}`));
    return mayRead(place, { frame }) ? place : undefined;
  } catch {
    return undefined; // names no file of this computer
  }
}

/** 403 for what is refused, 404 for all that is no readable file. */
export async function servePageFile({ url, headers: sent }: Request, mayRead: ReadRule): Promise<Response> {
  const place = readablePlace(url, /frame$/.test(sent.get('sec-fetch-dest') ?? ''), mayRead);
  if (!place) return new Response(null, { status: 403 });
  const file = await plainFile(place);
  if (!file) return new Response(null, { status: 404 });

  const type = contentTypeOf(new URL(url).pathname);
  const headers = {
    'content-type': type.startsWith('text/') && (await isUtf8(file)) ? `${type}; charset=utf-8` : type,
    'content-length': String(file.size),
    'referrer-policy': 'no-referrer', // the address holds the owner's path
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

/** A browser finds this out by itself only for files that it opens itself. Another encoding is the page's to name. */
async function isUtf8(file: Blob): Promise<boolean> {
  try {
    const beginning = await file.slice(0, SNIFFED_BYTES).arrayBuffer();
    new TextDecoder('utf-8', { fatal: true }).decode(beginning, { stream: true });
    return true;
  } catch {
    return false;
  }
}
