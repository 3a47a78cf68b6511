// Puts the streamed pieces of a run's replies together and shows them, in any transcript.
import type { RunEvent } from '../../../../shared/run-events.ts';
import type { StreamedReply, Transcript } from '../transcript/index.ts';

interface Growing {
  row: StreamedReply;
  /** The pieces of the reply by sequence number, which starts anew for each message. */
  pieces: Map<number, string>;
  frame?: number;
}

export function makeReplyStream(transcript: Pick<Transcript, 'startReply'>) {
  let growing: Growing | undefined;
  const finished: StreamedReply[] = [];

  /** Adds a piece to the growing reply. A piece with a known sequence number replaces the earlier one. */
  function addPiece({ message, metadata }: RunEvent) {
    const reply: Growing = (growing ??= { row: transcript.startReply(), pieces: new Map() });
    reply.pieces.set(Number(metadata?.sequence) || 0, message ?? '');
    // paints at once if the window is hidden, because a hidden window gets no frames
    if (document.hidden) paint(reply);
    else reply.frame ??= requestAnimationFrame(() => paint(reply));
  }

  /** Ends the current reply. The next piece begins another reply. */
  function finish() {
    if (!growing) return;
    paint(growing);
    growing.row.finish();
    finished.push(growing.row);
    growing = undefined;
  }

  /** Ends the current reply, and returns all replies since the last call. */
  function takeAll(): StreamedReply[] {
    finish();
    return finished.splice(0);
  }

  return { addPiece, finish, takeAll };
}

function paint(reply: Growing) {
  if (reply.frame) cancelAnimationFrame(reply.frame);
  reply.frame = undefined;
  const inOrder = [...reply.pieces].sort(([one], [other]) => one - other);
  reply.row.show(inOrder.map(([, text]) => text).join(''));
}
