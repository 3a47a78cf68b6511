// Sends chat messages. The platform starts a run for each message, which the app then follows.
import { randomUUID } from 'node:crypto';
import { ownerSettled } from '../foundation/event-hub.ts';
import { asFields, asList, textOrJson, type Fields } from '../foundation/outside-values.ts';
import type { Whose } from '../owner-files/place-record.ts';
import { PlatformError } from '../platform/client.ts';
import { appVersion, PROTOCOL_VERSION, readBuildInfo } from '../settings/build-identity.ts';
import { loadConfig } from '../settings/settings-record.ts';
import {
  MOST_PICTURES,
  type ChatStartInput,
  type ChatStartResult,
  type SentMessage,
  type SteerResult,
} from '../shared/records/chat.ts';
import { route } from '../shared/platform-path.ts';
import { followedRuns } from './followed-runs.ts';
import { deliver, endOfMessage, type OwnMessage } from './messages.ts';

/** Functions for the folders and files in which conversations work. */
export interface WorkPlaces {
  /** The facts about the conversation's folder for the agent; null if the conversation has no folder. */
  brief(whose: Whose): Promise<object | null>;
  /** Lets a conversation that has just got its real id keep the folder chosen under its temporary id `from`. */
  adopt(whose: Whose, from: string): Promise<void>;
}

export async function startChat(
  agentId: string,
  input: ChatStartInput,
  workPlaces: WorkPlaces,
): Promise<ChatStartResult> {
  const { owner_id: owner = '', device_id = '' } = loadConfig();
  const named = textOrJson(input.conversation_id);
  const begun = textOrJson(input.begun);
  const question = String(input.team_mission_input_request_id ?? '').trim();
  const pictures = pictureReferences(input.image_refs);
  // folders are chosen for a conversation, so a message without a conversation's id has none
  const conversation = named || begun;
  const briefed = conversation ? workPlaces.brief({ owner, agent: agentId, conversation }) : null;

  const message = fromChat(agentId, conversation, input.id);
  let sent: Awaited<ReturnType<typeof deliver>>;
  try {
    const gather = async () => ({
      path: route`/api/agents/${agentId}/chat/start`,
      words: input.message,
      body: {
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
          work_folder: (await briefed) ?? undefined,
        },
        image_refs: pictures.length ? pictures : undefined,
      },
    });
    sent = await deliver(message, gather());
  } catch (failure) {
    if (!question || !(failure instanceof PlatformError) || failure.status !== 409) throw failure;
    return { error: 'stale_input_request', status: 409, detail: failure.message };
  }

  const { conversationId, runId } = begunBy(sent.answer, named);
  if (conversationId) {
    ownerSettled.tell({ conversationId, missionRequestId: question });
    if ((await briefed) && !named)
      await handPlaceOver(workPlaces, { owner, agent: agentId, conversation: conversationId }, begun);
    followedRuns.follow({ agentId, conversationId, runId, reason: question ? 'input_reply' : 'chat' });
  }
  return { ...sent.answer, followed_run_id: runId, isAgain: sent.isAgain };
}

/** Sends the owner's note to an agent that is working on this run. */
export async function steerRun(
  agentId: string,
  run: string,
  note: string,
  id?: string,
  conversation = '',
): Promise<SteerResult> {
  const { answer } = await deliver(fromChat(agentId, conversation, id), {
    path: route`/api/agents/${agentId}/runs/${run}/steer`,
    words: note,
    body: { note },
    isTaken: ({ steered }) => steered !== false,
  });
  return answer;
}

/** The message for `deliver`. The message's text is empty, since the message box has stored it already. */
const fromChat = (agentId: string, conversation: string, id?: string): OwnMessage => ({
  id: textOrJson(id) || randomUUID(),
  ...{ writtenIn: '', agentId, conversation, text: '', files: [] },
});

const begunBy = (started: Fields, named = '') => ({
  conversationId: textOrJson(asFields(started.conversation).id) || named,
  runId: textOrJson(started.followup_run_id) || textOrJson(started.run_id),
});

/** The result of a message, for a page that didn't send it itself. */
export async function sentMessage(id: string): Promise<SentMessage> {
  const answer = await endOfMessage(id).catch(() => undefined);
  return { arrived: answer !== undefined && answer.steered !== false, ...begunBy(answer ?? {}) };
}

/** Gives the chosen folder to the new conversation. Never throws, since the message itself was already accepted. */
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
