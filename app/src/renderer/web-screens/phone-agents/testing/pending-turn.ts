// If the answer to a test message was lost, the message may still have counted. Sent again with the same request id, it
// counts only once, so the id is kept here, even when the panel closes.

let pending: { runId: string; message: string; requestId: string } | undefined;

/** The request id for this message. It stays the same until the message is answered or another one is sent. */
export function pendingTurn(runId: string, message: string) {
  if (pending?.runId !== runId || pending.message !== message)
    pending = { runId, message, requestId: crypto.randomUUID() };
  const turn = pending;
  return {
    requestId: turn.requestId,
    answered() {
      if (pending === turn) pending = undefined;
    },
  };
}
