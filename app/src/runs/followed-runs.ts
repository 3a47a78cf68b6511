// Manages the followers, each of which reads the events of an agent's run: at most one for each conversation.
import type { Followed, FollowReason, FollowView } from '../shared/run-events.ts';
import { makeReplayMarks } from './replay-marks.ts';
import { keyOf, makeFollower, type Follower, type Surroundings } from './run-follower.ts';
import { sendRunNews } from './run-news.ts';

/** A run followed for one of these reasons is often continued by a new run, a moment after its end. */
const CONTINUED: FollowReason[] = ['approval', 'continuation', 'input_reply'];
/** For these reasons a run is followed from its first event on, because the caller has none of its events. */
const FROM_THE_START: FollowReason[] = ['restore', 'split'];

export const followedRuns = makeFollowedRuns(sendRunNews);

export function makeFollowedRuns(send: Surroundings['send'], second = 1000) {
  /** All followers, even those whose run is ending, so that a newer follower can stop them. */
  const followers = new Map<string, Follower>();
  const marks = makeReplayMarks();
  let isClosed = false;

  /**
   * Follows a conversation's runs. Never fails. If it is called within `withBusiness`, all its requests are made for
   * that business.
   */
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
    /**
     * Stops following a conversation, without sending `run:settled`, the event that tells why the app no longer follows
     * a run. False if the conversation isn't followed.
     */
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
    /** Stops all followers at the sign-out. Until `open`, no run is followed, not even that of a sent message. */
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
