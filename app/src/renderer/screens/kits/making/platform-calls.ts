// Calls to the platform for the studios, such as the video studio, also with files and streamed answers. The main
// process allows only the routes listed in `making-routes.ts`. A refusal arrives as an error with its `status`, and
// with the platform's answer as `data`.
import type { FormFields, HeaderValues, Method, StreamOutcome } from '../../../../shared/records/screen.ts';
import { qv2 } from '../../../shared/qv2.ts';
import type { ScreenContext } from '../../host/index.ts';

interface UploadOptions {
  headers?: HeaderValues;
  /** The form field for the file; "file" by default. */
  fieldName?: string;
  /** By default "ASK": a POST that may be repeated, since an upload mostly changes nothing by itself. */
  method?: Method;
}

/** `blob` can be saved or sent on. `url` shows the file in the page until the screen is left. */
interface BinaryAnswer {
  blob: Blob;
  url: string;
  type: string;
  /** Only the headers "x-voice-credits" and "content-disposition". */
  headers: HeaderValues;
}

export interface Stream {
  /** Settles after the last event. Fails when the stream broke or was refused. */
  done: Promise<StreamOutcome>;
  stop(): void;
}

let streams = 0;

export function makingCalls(host: ScreenContext) {
  function call(method: Method, path: string, body?: unknown, headers?: HeaderValues): Promise<unknown> {
    const at = encodedPath(path);
    return host.send(`${method} ${at}`, host.qv2.create.call(method, at, body, headers));
  }

  async function upload(path: string, file: Blob, fields?: FormFields, options: UploadOptions = {}) {
    const at = encodedPath(path);
    const sent = {
      name: (file instanceof File && file.name) || 'file',
      type: file.type || 'application/octet-stream',
      bytes: new Uint8Array(await file.arrayBuffer()),
    };
    return host.send(
      `POST ${at}`,
      host.qv2.create.upload(at, sent, fields, options.headers, options.fieldName, options.method),
    );
  }

  async function binary(
    method: Method,
    path: string,
    body?: unknown,
    headers?: HeaderValues,
  ): Promise<BinaryAnswer> {
    const at = encodedPath(path);
    const answer = await host.send(`${method} ${at}`, host.qv2.create.binary(method, at, body, headers));
    const blob = new Blob([answer.bytes as BlobPart], { type: answer.type });
    return { blob, url: host.objectUrl(blob), type: answer.type, headers: answer.headers };
  }

  /** Opens a stream, until the screen is left. `onEvent` gets each event's name (else "message") and data. */
  function stream(
    method: Method,
    path: string,
    body: unknown,
    onEvent: (name: string, data: unknown) => void,
    headers?: HeaderValues,
  ): Stream {
    if (host.signal.aborted) return { done: Promise.resolve({ ok: false, cancelled: true }), stop() {} };
    const id = `s${Date.now()}_${++streams}`;
    const stopHearing = qv2.create.onStream((of, name, data) => {
      if (of === id && !host.signal.aborted) onEvent(name, data);
    });
    const stop = host.onLeave(() => {
      qv2.create.streamStop(id).catch(() => {}); // `done` tells how the stream ended
    });
    const done = host.qv2.create.stream(id, method, encodedPath(path), body, headers).finally(() => {
      stopHearing();
      stop();
    });
    done.catch(() => {}); // callers that ignore `done` get no unhandled rejection
    return { done, stop };
  }

  return {
    call,
    get: (path: string, headers?: HeaderValues) => call('GET', path, undefined, headers),
    post: (path: string, body: unknown = {}) => call('POST', path, body),
    put: (path: string, body: unknown) => call('PUT', path, body),
    patch: (path: string, body: unknown) => call('PATCH', path, body),
    del: (path: string, body?: unknown) => call('DELETE', path, body),
    upload,
    binary,
    stream,
    /** Asks where to save, then fetches the file. Returns the saved file's path; empty if cancelled. */
    saveFile(path: string, filename: string, body?: unknown): Promise<string> {
      const at = encodedPath(path);
      const method = body === undefined ? 'GET' : 'POST';
      return host.send(`${method} ${at}`, host.qv2.create.saveFile(at, filename, body));
    },
    /** The picture as a data address; empty if the platform has no such picture. */
    picture(path: string, mime?: string): Promise<string> {
      const at = encodedPath(path);
      return host.send(`GET ${at}`, host.qv2.create.picture(at, mime));
    },
  };
}

/** Escapes characters that the main process refuses in a path: a file name may be "photo (1).png". */
export function encodedPath(path: string): string {
  const [bare = '', ...query] = path.split('?');
  const encoded = bare.replace(/%(?![\da-f]{2})|[^\w/.:@%-]+/gi, (rest) =>
    [...new TextEncoder().encode(rest)]
      .map((byte) => `%${byte.toString(16).toUpperCase().padStart(2, '0')}`)
      .join(''),
  );
  return [encoded, ...query].join('?');
}

/** Makes a query such as "?a=0&b=x+y", without missing, null and empty values; empty if none is left. */
export function qs(params: Record<string, string | number | boolean | null | undefined>): string {
  const given = Object.entries(params).filter(
    ([, value]) => value !== undefined && value !== null && value !== '',
  );
  const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)]));
  return given.length ? `?${query}` : '';
}
