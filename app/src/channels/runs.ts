/** Follows runs, and lists active ones. */
import { followedRuns } from '../runs/followed-runs.ts';
import { runningWork } from '../runs/running-work.ts';
import { answer } from './registry.ts';

export function registerRunChannels() {
  answer('runs:follow', (agentId, conversationId, runId, reason) =>
    followedRuns.follow({ agentId, conversationId, runId: String(runId ?? ''), reason: reason || 'follow' }),
  );
  answer('runs:unfollow', followedRuns.stop);
  answer('runs:active', followedRuns.active);
  answer('runs:running', runningWork);
}
