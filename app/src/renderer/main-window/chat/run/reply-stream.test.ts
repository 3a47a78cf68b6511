import { afterEach, expect, test, vi } from 'vitest';
import type { StreamedReply } from '../transcript/index.ts';
import { makeReplyStream } from './reply-stream.ts';

/** A stream that records its paints. The test triggers the page's frames. */
function streamIn(page: { hidden: boolean }) {
  const frames = new Map<number, () => void>();
  let lastFrame = 0;
  vi.stubGlobal('document', page);
  vi.stubGlobal('requestAnimationFrame', (paint: () => void) => (frames.set(++lastFrame, paint), lastFrame));
  vi.stubGlobal('cancelAnimationFrame', (frame: number) => frames.delete(frame));
  const painted: string[] = [];
  const row = { show: (text: string) => void painted.push(text), finish: () => void painted.push('(end)') };
  const stream = makeReplyStream({ startReply: () => row as StreamedReply });
  const piece = (sequence: number, message: string) =>
    stream.addPiece({ event_type: 'assistant_stream_delta', message, metadata: { sequence } });
  return { ...stream, piece, painted, nextFrame: () => frames.forEach((paint) => paint()) };
}

afterEach(() => void vi.unstubAllGlobals());

test('pieces are put in order and painted once a frame, and all of them before the reply ends', () => {
  const { piece, nextFrame, finish, takeAll, painted } = streamIn({ hidden: false });
  piece(10, 'c');
  piece(2, 'wrong');
  piece(1, 'a');
  piece(2, 'b');
  nextFrame();
  piece(11, 'd');
  finish();
  piece(1, 'Another');

  expect(takeAll()).toHaveLength(2);
  nextFrame();
  expect(painted).toEqual(['abc', 'abcd', '(end)', 'Another', '(end)']);
});

test('a hidden window waits for no frame', () => {
  const { piece, painted } = streamIn({ hidden: true });
  piece(1, 'a');
  expect(painted).toEqual(['a']);
});
