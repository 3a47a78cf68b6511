// A turn whose answer was lost may have counted. Sent again under the same request id, it counts once; so the id outlives
// the panel that sent it.

let pending: { runId: string; message: string; requestId: string } | undefined;

/** The id of this message in this run: the same one until it's answered, or another message takes its place. */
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
