/** Reads the platform's event streams. There is no reconnection: who wants to go on opens a new stream. */
import { PlatformError, type CallOptions } from './client.ts';
import { abortable, request } from './request.ts';

const LARGEST_EVENT = 1024 * 1024;

/** Completes when the platform ends the stream. An exception of `onEvent` ends it too and is passed on. */
export function streamSSE(
  path: string,
  onEvent: (name: string, data: unknown) => void,
  { signal }: Pick<CallOptions, 'signal'> = {},
): Promise<void> {
  return abortable({ signal }, async (signal) => {
    const answer = await request(path, { signal, headers: { Accept: 'text/event-stream' } });
    if (!answer.ok || !answer.body) {
      await answer.body?.cancel();
      throw new PlatformError(`SSE ${path} -> ${answer.status}`, answer.status, undefined);
    }
    const events = eventReader(onEvent);
    const decoder = new TextDecoder();
    let rest = '';
    // Leaving the loop in any way cancels the body.
    for await (const chunk of answer.body) {
      // A CR at the very end may be the first half of a CR LF.
      const lines = (rest + decoder.decode(chunk, { stream: true })).split(/\r\n|\n|\r(?!$)/);
      rest = lines.pop() ?? '';
      for (const line of lines) events.take(line);
      events.checkSize(rest);
    }
    if (rest.endsWith('\r')) events.take(rest.slice(0, -1));
  });
}

function eventReader(onEvent: (name: string, data: unknown) => void) {
  let name = 'message';
  let data: string[] = [];
  let size = 0;

  function checkSize(line: string) {
    const total = size + Buffer.byteLength(line);
    if (total > LARGEST_EVENT) throw new Error('SSE event exceeds 1MB');
    return total;
  }

  function finish() {
    const event = data.length ? readEvent(data.join('\n')) : undefined;
    if (event) onEvent(name, event.value);
    name = 'message';
    data = [];
    size = 0;
  }

  return {
    checkSize,
    take(line: string) {
      size = checkSize(line);
      if (!line) finish();
      else if (line.startsWith('event:')) name = line.slice(6).trim();
      else if (line.startsWith('data:')) data.push(line.slice(5).replace(/^ /, ''));
    },
  };
}

/** Undefined when the text isn't JSON: that event is dropped and the stream goes on. */
function readEvent(text: string): { value: unknown } | undefined {
  try {
    return { value: JSON.parse(text) };
  } catch {
    return undefined;
  }
}
