// The runs that are followed: at most one follower for each conversation.
import type { Followed, FollowReason, FollowView } from '../shared/run-events.ts';
import { makeReplayMarks } from './replay-marks.ts';
import { keyOf, makeFollower, type Follower, type Surroundings } from './run-follower.ts';
import { sendRunNews } from './run-news.ts';

/** What ends such a run is often reported in another one, which the platform starts a moment later. */
const CONTINUED: FollowReason[] = ['approval', 'continuation', 'input_reply'];
/** Whoever asks has seen nothing of the run yet. */
const FROM_THE_START: FollowReason[] = ['restore', 'split'];

export const followedRuns = makeFollowedRuns(sendRunNews);

export function makeFollowedRuns(send: Surroundings['send'], second = 1000) {
  /** A follower stays here while it tells its ending or waits for a continuation, so that a newer one silences it. */
  const followers = new Map<string, Follower>();
  const marks = makeReplayMarks();
  let isClosed = false;

  /** Call it in the business of the conversation: all reads of the follow stay in it. Never fails. */
  function follow({
    agentId,
    conversationId,
    runId,
    reason,
  }: Followed & { reason: FollowReason }): FollowView {
    const key = keyOf(agentId, conversationId);
    const old = followers.get(key);
    const startsOver = FROM_THE_START.includes(reason);
    if (old?.isLive() && !startsOver && (!runId || runId === old.runId())) return old.view();
    old?.stop();

    const expectsContinuation = CONTINUED.includes(reason) || (startsOver && !!old?.expectsContinuation);
    const continueWith = (runId: string) =>
      follow({ agentId, conversationId, runId, reason: 'continuation' });
    const follower = makeFollower(
      { agentId, conversationId, runId, reason, expectsContinuation },
      { send, marks, continueWith, second },
    );
    if (!isClosed) {
      followers.set(key, follower);
      void follower.start().finally(() => followers.get(key) === follower && followers.delete(key));
    }
    return follower.view();
  }

  return {
    follow,
    /** Without a settle. False when the conversation isn't followed. */
    stop(agentId: string, conversationId: string): boolean {
      const follower = followers.get(keyOf(agentId, conversationId));
      if (!follower?.isLive()) return false;
      follower.stop();
      return true;
    },
    active: () => [...followers.values()].filter((one) => one.isLive()).map((one) => one.view()),
    resumeAll() {
      for (const follower of followers.values()) follower.reconnectNow();
    },
    /** Until `open` nothing is followed, not even the run of a message that was still on its way. */
    stopAll() {
      isClosed = true;
      for (const follower of followers.values()) follower.stop();
      followers.clear();
    },
    open() {
      isClosed = false;
    },
  };
}
