/** Reads the platform's event streams. After an interruption the caller has to open a new stream. */
import { parsed } from '../shared/json-text.ts';
import { PlatformError } from './client.ts';
import { abortable, request, type Limits } from './request.ts';

export interface StreamRules {
  /** The size of the largest event that is accepted, in bytes. */
  largestEvent?: number;
  /** The length of the longest incomplete line that is accepted, in characters. */
  longestLine?: number;
  /** The message of the error that is thrown when a limit is exceeded. */
  tooLarge: string;
  /** Whether the last event counts even if no empty line follows it. */
  keepsUnended?: boolean;
}

/** Reads the events of one stream until the platform ends it. If `onEvent` throws, reading ends and the call fails. */
export function streamSSE(
  path: string,
  onEvent: (name: string, data: unknown) => void,
  { signal }: Pick<Limits, 'signal'> = {},
): Promise<void> {
  return abortable({ signal }, async (signal) => {
    const answer = await request(path, { signal, headers: { Accept: 'text/event-stream' } });
    if (!answer.ok || !answer.body) {
      await answer.body?.cancel();
      throw new PlatformError(`SSE ${path} -> ${answer.status}`, answer.status, undefined);
    }
    await readEvents(
      answer,
      { largestEvent: 1024 * 1024, tooLarge: 'SSE event exceeds 1MB' },
      (name, text) => {
        const data = parsed(text);
        if (data !== undefined) onEvent(name, data); // events that aren't JSON are skipped
      },
    );
  });
}

/** Calls `onEvent` for each event of a response as soon as it arrives. */
export async function readEvents(
  { body }: Response,
  { largestEvent = Infinity, longestLine = Infinity, tooLarge, keepsUnended }: StreamRules,
  onEvent: (name: string, text: string) => void,
) {
  let name = '';
  let data: string[] = [];
  let size = 0;
  let line = '';

  function extendLine(text: string) {
    line += text;
    size += Buffer.byteLength(text);
    if (size > largestEvent) throw new Error(tooLarge);
  }

  function endLine() {
    if (!line) endEvent();
    else if (line.startsWith('event:')) name = line.slice(6).trim();
    else if (line.startsWith('data:')) data.push(line.slice(5).replace(/^ /, ''));
    line = '';
  }

  function endEvent() {
    if (data.length) onEvent(name || 'message', data.join('\n'));
    name = '';
    data = [];
    size = 0;
  }

  const decoder = new TextDecoder();
  let afterReturn = false;
  // However this loop ends, the body is cancelled.
  for await (const chunk of body ?? []) {
    const text = decoder.decode(chunk, { stream: true });
    // If the last piece ended in CR, a LF at the start of this one belongs to the same line end.
    const pieces = (afterReturn ? text.replace(/^\n/, '') : text).split(/\r\n?|\n/);
    afterReturn = text.endsWith('\r');
    for (const [index, piece] of pieces.entries()) {
      if (index > 0) endLine();
      extendLine(piece);
    }
    if (line.length > longestLine) throw new Error(tooLarge);
  }
  if (!keepsUnended) return;
  endLine();
  endEvent();
}
