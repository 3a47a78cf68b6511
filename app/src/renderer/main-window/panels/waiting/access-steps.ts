// Connects, shares and declines a service for all agents that asked for it. The work goes on if its card disappears.
import type { BusinessCalls } from '../../../../shared/channels.ts';
import type { OAuthAttempt, RequestDecided } from '../../../../shared/records/connection.ts';
import type { WaitingRequest } from '../../../../shared/records/waiting.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { serviceKey, serviceName } from '../../../shared/service-names.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { isUnderWay, loadRequests, signInWords, whenConnected, type Note } from '../../chat/cards/index.ts';
import { followContinuedRun } from '../../chat/run/index.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { tellingAfterLeave } from '../../ground/layout/index.ts';
import { stateOfVisit, place } from '../../ground/place/index.ts';
import type { RequestGroup } from './access-groups.ts';
import { dropSettled, readWhatWaits, settle, tellWaiting, whatWaits } from './what-waits.ts';

interface AccessStep {
  /** `waiting`: the owner is signing in in the browser. `connected`: signed in, but not yet shared with the agents. */
  stage: 'idle' | 'waiting' | 'connected';
  /** True while a request to the platform is under way. */
  busy: boolean;
  attemptId: string;
  /** The id of the new connection; empty for a service that can have only one. */
  instanceId: string;
  note?: Note;
}

const visit = stateOfVisit('business', () => ({ steps: new Map<string, AccessStep>(), resumed: false }));

export function accessStep(service: string): AccessStep {
  const { steps } = visit();
  const step = steps.get(service) ?? { stage: 'idle', busy: false, attemptId: '', instanceId: '' };
  steps.set(service, step);
  return step;
}

/** Forgets the state of services that no agent asks for any more, except those that wait for the platform's answer. */
export function forgetUnaskedServices() {
  const { steps } = visit();
  const asked = new Set(whatWaits().requests.map(({ target }) => serviceKey(target)));
  for (const [service, { busy }] of steps) if (!busy && !asked.has(service)) steps.delete(service);
}

/** Continues sign-ins from before a reload or a visit to another business: the owner needn't sign in again. */
export async function resumeSignIns() {
  const held = whatWaits();
  if (visit().resumed || !held.requests.length) return;
  visit().resumed = true;
  const attempts = await qv2.oauthList();
  if (held !== whatWaits()) return;
  for (const attempt of attempts.toReversed()) {
    const request = held.requests.find(({ id }) => id === attempt.request_id);
    const isOfUse = isUnderWay(attempt) || attempt.status === 'connected';
    if (!request || !isOfUse || attempt.started_at >= held.since) continue;
    const step = accessStep(serviceKey(request.target));
    if (step.stage === 'idle' && !step.busy) followSignIn(step, attempt, request);
  }
}

/** Starts a sign-in for the newest request. Nothing is shared yet. */
export async function connectRequestGroup(step: AccessStep, [lead]: RequestGroup) {
  change(step, { busy: true, note: undefined });
  try {
    const attempt = await qv2OfOpenBusiness().oauthStart({
      provider: lead.target ?? '',
      requestId: lead.id,
      agentId: lead.agent_id,
      conversationId: lead.conversation_id,
    });
    followSignIn(step, attempt, lead);
  } catch (failure) {
    fail(step, failure);
  }
}

export async function shareWithGroup(step: AccessStep, group: RequestGroup) {
  await decideEach(step, group, (own, { agent_id = '', id }) =>
    own.grantRequest(agent_id, id, step.instanceId),
  );
  tellWaiting();
}

export async function declineGroup(step: AccessStep, group: RequestGroup) {
  const held = whatWaits();
  if (await decideEach(step, group, (own, { agent_id = '', id }) => own.dismissRequest(agent_id, id)))
    dropSettled(held, ['requests']);
  tellWaiting();
}

function followSignIn(step: AccessStep, attempt: OAuthAttempt, lead: WaitingRequest) {
  const { attempt_id: attemptId, instance_id: instanceId, status } = attempt;
  const follow = (ended: OAuthAttempt) => followSignIn(step, ended, lead);
  if (isUnderWay(attempt)) whenConnected(attemptId, follow, follow);
  change(step, {
    stage: isUnderWay(attempt) ? 'waiting' : status === 'connected' ? 'connected' : 'idle',
    busy: false,
    attemptId,
    instanceId,
    note: {
      words: () => signInWords(attempt, serviceName(lead.target, lead.label)),
      tone: status === 'open_failed' || status === 'timeout' ? 'bad' : undefined,
    },
  });
}

/** Decides all requests, even if one fails. Returns whether all succeeded; only then do they count as settled. */
async function decideEach(
  step: AccessStep,
  group: RequestGroup,
  decide: (own: BusinessCalls, request: WaitingRequest) => Promise<RequestDecided>,
): Promise<boolean> {
  const held = whatWaits();
  const own = qv2OfOpenBusiness();
  const failures: unknown[] = [];
  const tellAfterLeave = tellingAfterLeave();
  change(step, { busy: true, note: undefined });
  for (const request of group) {
    try {
      const { continuation } = await decide(own, request);
      if (continuation?.queued && isInOpenConversation(request))
        followContinuedRun(String(continuation.run_id ?? ''));
    } catch (failure) {
      failures.push(failure);
    }
  }
  if (group.some(isInOpenConversation)) void loadRequests();
  if (failures.length) {
    await readWhatWaits(); // so that the next try contains only the open requests
    fail(step, failures[0]);
    tellAfterLeave(failures[0]);
    return false;
  }
  const ids = group.map(({ id }) => id);
  settle(held, 'requests', ids);
  step.busy = false;
  return true;
}

const isInOpenConversation = ({ conversation_id }: WaitingRequest) =>
  Boolean(conversation_id) && conversation_id === place.conversationId;

function change(step: AccessStep, changes: Partial<AccessStep>) {
  Object.assign(step, changes);
  tellWaiting();
}

function fail(step: AccessStep, failure: unknown) {
  change(step, { busy: false, note: { words: () => friendlyError(failure), tone: 'bad' } });
}
