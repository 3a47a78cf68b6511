// The road of every chat message: the platform starts a run for it, and the run is followed.
import { ownerSettled } from '../foundation/event-hub.ts';
import { asList } from '../foundation/outside-values.ts';
import type { Whose } from '../owner-files/place-record.ts';
import { api, PlatformError } from '../platform/client.ts';
import { appVersion, PROTOCOL_VERSION, readBuildInfo } from '../settings/build-identity.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type { ChatStarted, ChatStartInput, ChatStartResult } from '../shared/records/chat.ts';
import { route } from '../shared/platform-path.ts';
import { followedRuns } from './followed-runs.ts';

/** The folders and files that conversations work in. */
export interface WorkPlaces {
  /** What the agent is told about the conversation's place; null without one. */
  brief(whose: Whose): Promise<object | null>;
  /** The place chosen before the first message now belongs to this conversation. */
  adopt(whose: Whose): Promise<void>;
}

export async function startChat(
  agentId: string,
  input: ChatStartInput,
  workPlaces: WorkPlaces,
): Promise<ChatStartResult> {
  const { owner_id: owner = '', device_id = '' } = loadConfig();
  const named = String(input.conversation_id ?? '');
  const question = String(input.team_mission_input_request_id ?? '').trim();
  const pictures = pictureReferences(input.image_refs);
  const brief = await workPlaces.brief({ owner, agent: agentId, conversation: named });

  let started: Omit<ChatStarted, 'followed_run_id'>;
  try {
    started = await api('POST', route`/api/agents/${agentId}/chat/start`, {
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
    });
  } catch (failure) {
    if (!question || !(failure instanceof PlatformError) || failure.status !== 409) throw failure;
    return { error: 'stale_input_request', status: 409, detail: failure.message };
  }

  const conversationId = String(started.conversation?.id || named);
  const runId = String(started.followup_run_id || started.run_id || '');
  if (conversationId) {
    ownerSettled.tell({ conversationId, missionRequestId: question });
    if (brief && !named)
      await handPlaceOver(workPlaces, { owner, agent: agentId, conversation: conversationId });
    followedRuns.follow({ agentId, conversationId, runId, reason: question ? 'input_reply' : 'chat' });
  }
  return { ...started, followed_run_id: runId };
}

/** The platform has the message by now: reported as not sent, it would be sent twice. */
async function handPlaceOver({ adopt }: WorkPlaces, whose: Whose) {
  try {
    await adopt(whose);
  } catch (failure) {
    console.error('The work place did not move to the new conversation:', failure);
  }
}

function pictureReferences(given: unknown): string[] {
  return asList(given)
    .filter((one): one is string => typeof one === 'string' && one !== '' && one.length <= 2048)
    .slice(0, 10);
}
