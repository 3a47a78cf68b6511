// The road of every chat message: the platform starts a run for it, and the run is followed.
import { ownerSettled } from '../foundation/event-hub.ts';
import { asFields, asList, textOrJson } from '../foundation/outside-values.ts';
import type { Whose } from '../owner-files/place-record.ts';
import { answerTo } from '../platform/change-register.ts';
import { api, PlatformError } from '../platform/client.ts';
import { appVersion, PROTOCOL_VERSION, readBuildInfo } from '../settings/build-identity.ts';
import { loadConfig } from '../settings/settings-record.ts';
import {
  MOST_PICTURES,
  type ChatStarted,
  type ChatStartInput,
  type ChatStartResult,
  type SentMessage,
} from '../shared/records/chat.ts';
import { route } from '../shared/platform-path.ts';
import { followedRuns } from './followed-runs.ts';

/** The folders and files that conversations work in. */
export interface WorkPlaces {
  /** What the agent is told about the conversation's place; null without one. */
  brief(whose: Whose): Promise<object | null>;
  /** The place of the conversation that was called `from` now belongs to this one. */
  adopt(whose: Whose, from: string): Promise<void>;
}

/** By the ids of their messages: other pages show them too, and ask what became of them. */
const sending = new Map<string, Promise<ChatStartResult>>();
const ASKED_WITHIN_MS = 60_000;

export function startChat(
  agentId: string,
  input: ChatStartInput,
  workPlaces: WorkPlaces,
): Promise<ChatStartResult> {
  const id = textOrJson(input.id);
  const answer = start(agentId, input, workPlaces);
  if (id) sending.set(id, answer);
  const isOld = () => void setTimeout(() => sending.delete(id), ASKED_WITHIN_MS).unref();
  answer.then(isOld, isOld);
  return answer;
}

async function start(
  agentId: string,
  input: ChatStartInput,
  workPlaces: WorkPlaces,
): Promise<ChatStartResult> {
  const { owner_id: owner = '', device_id = '' } = loadConfig();
  const named = textOrJson(input.conversation_id);
  const begun = textOrJson(input.begun);
  const question = String(input.team_mission_input_request_id ?? '').trim();
  const pictures = pictureReferences(input.image_refs);
  // a message from elsewhere has none, whatever was chosen for the window's next conversation
  const conversation = named || begun;
  const brief = conversation ? await workPlaces.brief({ owner, agent: agentId, conversation }) : null;

  let started: Omit<ChatStarted, 'followed_run_id'>;
  try {
    started = await api(
      'POST',
      route`/api/agents/${agentId}/chat/start`,
      {
        message: input.message,
        conversation_id: named || undefined,
        channel: 'agent_chat',
        metadata: {
          source_ui: 'desktop_app',
          ui_language: String(input.ui_language ?? ''),
          suppress_unstructured_ack: true,
          device_id,
          client: {
            app_version: appVersion(),
            build_sha: readBuildInfo().build_sha,
            protocol_version: PROTOCOL_VERSION,
          },
          team_mission_input_request_id: question || undefined,
          interaction_mode: input.interaction_mode === 'plan' ? 'plan' : undefined,
          work_folder: brief ?? undefined,
        },
        image_refs: pictures.length ? pictures : undefined,
      },
      { id: textOrJson(input.id) || undefined },
    );
  } catch (failure) {
    if (!question || !(failure instanceof PlatformError) || failure.status !== 409) throw failure;
    return { error: 'stale_input_request', status: 409, detail: failure.message };
  }

  const { conversationId, runId } = begunBy(started, named);
  if (conversationId) {
    ownerSettled.tell({ conversationId, missionRequestId: question });
    if (brief && !named)
      await handPlaceOver(workPlaces, { owner, agent: agentId, conversation: conversationId }, begun);
    followedRuns.follow({ agentId, conversationId, runId, reason: question ? 'input_reply' : 'chat' });
  }
  return { ...started, followed_run_id: runId };
}

const begunBy = (started: Partial<ChatStarted>, named = '') => ({
  conversationId: textOrJson(started.conversation?.id) || named,
  runId: textOrJson(started.followup_run_id) || textOrJson(started.run_id),
});

/** For a page that didn't send it. */
export async function sentMessage(id: string): Promise<SentMessage> {
  const answer: unknown = await (sending.get(id) ?? answerTo(id)).catch(() => undefined);
  const { error, steered, ...started } = asFields(answer);
  return { arrived: answer !== undefined && !error && steered !== false, ...begunBy(started) };
}

/** The platform has the message by now: reported as not sent, it would be sent twice. */
async function handPlaceOver({ adopt }: WorkPlaces, whose: Whose, begun: string) {
  try {
    await adopt(whose, begun);
  } catch (failure) {
    console.error('The work place did not move to the new conversation:', failure);
  }
}

function pictureReferences(given: unknown): string[] {
  return asList(given)
    .filter((one): one is string => typeof one === 'string' && one !== '' && one.length <= 2048)
    .slice(0, MOST_PICTURES);
}
