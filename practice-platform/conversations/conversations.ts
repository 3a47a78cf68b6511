// The routes of the chat: conversations and their messages, and the runs in which agents answer.
import { randomUUID } from 'node:crypto';
import type { ActivityLogRun, NextStep } from '../../app/src/shared/records/chat.ts';
import { coreManager } from '../agents/core-manager.ts';
import type { Script, TeamWork } from '../agents/script.ts';
import { teamBuilder, wantsTeam } from '../agents/team-builder.ts';
import { workAlone } from '../agents/work-alone.ts';
import type { Agent, Businesses } from '../businesses/businesses.ts';
import type { LocalActions } from '../local-actions/local-actions.ts';
import { sceneFor } from '../scenes/index.ts';
import { asText, limitOf, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';
import { openTimers } from '../server/timers.ts';
import type { Needs } from '../waiting/needs.ts';
import type { Conversation, ConversationStore } from './conversation-store.ts';
import { startRun, type HandedOut, type Run, type RunEnd } from './runs.ts';

/** One message of the owner, with the agent and the conversation that it was sent to. */
interface Turn {
  agent: Agent;
  conversation: Conversation;
  message: string;
  deviceId: string;
  call: Call;
}

/**
 * Work without a chat: a task, a trigger, a goal or a skill. Its instructions may contain a word such as "#slow", which
 * chooses one of the scripts in `scenes/`.
 */
interface OwnWork {
  title: string;
  instructions?: string;
  channel?: string;
  script?: Script;
}

/** The screen on which a message was written. */
const sourceOf = ({ body }: Call) => asText(Object(body.metadata).source_ui);

const BOOKED_AFTER = 5000;

const outcomes: Record<string, Conversation['outcome']> = { completed: 'done', failed: 'failed' };

export type Conversations = ReturnType<typeof openConversations>;

export function openConversations(
  store: ConversationStore,
  { agentsOf, agentOf, hire }: Businesses,
  localActions: LocalActions,
  needs: Needs,
  goAway: (ms: number) => void,
) {
  const runs = new Map<string, Turn & { run: Run }>();
  const liveRuns = new Map<Conversation, Turn & { run: Run }>();
  /** Callbacks for the end of a conversation's run. */
  const awaited = new Map<Conversation, () => void>();
  const timers = openTimers();

  function answer(turn: Turn, script: Script): Run {
    const { agent, conversation, message, deviceId, call } = turn;
    const id = randomUUID();
    /**
     * Continues the work after the owner's decision. Returns the id of the run that does so: the active one, or else a
     * new run that executes `next`.
     */
    const goOn = (next: Script) => (liveRuns.get(conversation)?.run ?? answer(turn, next)).id;
    let handedOn = 0;
    const run: Run = startRun({
      id,
      agentId: agent.id,
      script,
      message,
      platform: `http://${call.headers.host}`,
      goAway,
      computer: {
        folder: asText(Object(call.body.metadata).work_folder?.path),
        can: (kind) => localActions.canDo(deviceId, kind),
        ask: (kind, payload) =>
          localActions.queueAction({
            kind,
            payload,
            device_id: deviceId,
            agent_id: agent.id,
            agent_name: agent.name,
            run_id: id,
            conversation_id: conversation.id,
          }).outcome,
      },
      said: (content, metadata) =>
        store.write(conversation, { role: 'assistant', content, run_id: id, metadata }),
      made: (artifact) =>
        store.change(conversation, {
          artifacts: [...(conversation.artifacts ?? []), { ...artifact, run_id: id, ts: timeNow() }],
        }),
      planned: (plan) => store.change(conversation, { plan }),
      handOn: (goal, work) => handOn(turn, goal, work, handedOn++),
      handOut: (piece) => handOut(turn, id, piece, handedOn++),
      hire: (colleague) => hire(call, colleague),
      raise: (need) => needs.raise(need, { call, agentId: agent.id, conversation, runId: id, goOn }),
      aftermath: {
        close: (step, afterMs) => closeTurn(conversation, step, afterMs),
        startLater: (later, afterMs) =>
          timers.later(afterMs, () => liveRuns.has(conversation) || answer(turn, later)),
      },
      ended(followUp) {
        keepLastWords(conversation, run);
        const logged = { ...loggedRun({ ...turn, run }), finished_at: timeNow() };
        store.change(conversation, {
          runs: [...(conversation.runs ?? []), logged],
          outcome: outcomes[run.status()] ?? '',
        });
        liveRuns.delete(conversation);
        localActions.withdraw(id);
        awaited.get(conversation)?.();
        if (followUp) answer(turn, followUp);
      },
    });
    runs.set(id, { ...turn, run });
    liveRuns.set(conversation, { ...turn, run });
    return run;
  }

  function handOn(from: Turn, goal: string, work: Script, count: number) {
    const colleagues = agentsOf(from.call).filter((one) => one !== from.agent && !one.isManager);
    const agent = colleagues[count % colleagues.length] ?? from.agent;
    const conversation = store.add(agent.id, goal, [{ role: 'user', content: goal }]);
    store.change(conversation, { handed_on_by: from.agent.id });
    answer({ ...from, agent, conversation, message: goal }, work);
  }

  /** Gives a piece of work to another agent, preferably one that reports to this agent. */
  function handOut(
    from: Turn,
    parentRun: string,
    { goal, work, helper, to }: TeamWork,
    count: number,
  ): HandedOut {
    const colleagues = agentsOf(from.call).filter(
      (one) => one !== from.agent && !one.isManager && one.status !== 'paused',
    );
    const reports = colleagues.filter(({ superior }) => superior === from.agent);
    const choice = reports.length ? reports : colleagues;
    const wanted = colleagues.find(({ id }) => id === to) ?? choice[count % choice.length];
    const agent = (!helper && wanted) || from.agent;
    const conversation = store.add(agent.id, goal, [{ role: 'user', content: goal }]);
    store.change(conversation, {
      handed_on_by: from.agent.id,
      handed_on_in: parentRun,
      helper,
      outcome: 'working',
      channel: 'agent_task',
    });
    return {
      id: `delegation-${conversation.id}`,
      agentId: agent.id,
      name: helper ?? agent.name,
      begin() {
        const ended = new Promise<void>((resolve) => awaited.set(conversation, resolve));
        const run = answer({ ...from, agent, conversation, message: goal }, work);
        const done = ended.then(() => ({
          failed: run.status() !== 'completed',
          result: conversation.messages.findLast(({ role }) => role === 'assistant')?.content ?? '',
        }));
        return { runId: run.id, done };
      },
    };
  }

  /** Starts work without a chat. It runs in a conversation of its own, ends by itself and costs credits. */
  function startWork(
    call: Call,
    agent: Agent,
    { title, instructions, channel = 'agent_task', script }: OwnWork,
  ) {
    const message = instructions || title;
    const conversation = store.add(agent.id, title, [{ role: 'user', content: message }]);
    store.change(conversation, { channel });
    const turn = { agent, conversation, message, deviceId: '', call };
    const { id } = answer(turn, script ?? sceneFor(message) ?? workAlone);
    return { ok: true, run_id: id, conversation_id: conversation.id };
  }

  function closeTurn(conversation: Conversation, next_step: NextStep, afterMs = 0) {
    const reply = conversation.messages.findLast(({ role }) => role === 'assistant');
    const keep = () => {
      if (reply) reply.metadata = { ...reply.metadata, next_step };
      store.change(conversation, {});
    };
    if (afterMs) timers.later(afterMs, keep);
    else keep();
    return reply?.id;
  }

  /** Marks a run's last message as its answer, however the run ended. */
  function keepLastWords({ messages }: Conversation, run: Run) {
    const reply = messages.findLast(({ role, run_id }) => role === 'assistant' && run_id === run.id);
    if (!reply) return;
    delete reply.metadata.not_completion;
    if (run.status() === 'failed') reply.execution_routing = { recorded: true, status: 'failed' };
  }

  function loggedRun({ run, message }: Turn & { run: Run }): ActivityLogRun {
    const events = run.work();
    const tools = events.flatMap(({ type, message: step }): NonNullable<ActivityLogRun['tools']> => {
      if (type === 'tool_error') return [{ tool: 'practice_tool', status: 'failed', error: step }];
      return type === 'tool_completed' ? [{ tool: 'practice_tool', status: 'ok', detail: { step } }] : [];
    });
    const { id: run_id, created_at } = run;
    return { run_id, status: run.status(), created_at, trigger: message, events, tools };
  }

  function conversationOf(call: Call, id: unknown = call.ids.conversation) {
    const conversation = store.of(agentOf(call).id).find((one) => one.id === id);
    if (!conversation) throw new Refusal(404, 'Conversation not found');
    return conversation;
  }

  function runOf(call: Call) {
    const found = runs.get(call.ids.run ?? '');
    if (!found || found.agent !== agentOf(call)) throw new Refusal(404, 'Run not found');
    return found;
  }

  /** The run that the call names. An agent that handed on work may also read the run that does it. */
  function readableRunOf(call: Call) {
    const found = runs.get(call.ids.run ?? '');
    const reader = agentOf(call);
    if (!found || ![found.agent.id, found.conversation.handed_on_by].includes(reader.id))
      throw new Refusal(404, 'Run not found');
    return found;
  }

  function summary(conversation: Conversation) {
    const { id, title, pinned = false, archived = false, unread = false, group = '' } = conversation;
    const { channel = 'agent_chat', outcome = '', created_at, updated_at, messages } = conversation;
    const status = liveRuns.get(conversation)?.run.status();
    const waits = status ? status === 'pending' : needs.waitsIn(id);
    const live_state = waits ? 'waiting' : status ? 'working' : outcome;
    return {
      id,
      title,
      pinned,
      archived,
      unread,
      group,
      live_state,
      channel,
      actor_type: conversation.handed_on_by ? 'agent' : 'owner',
      is_owner_conversation: !conversation.handed_on_by && channel === 'agent_chat',
      metadata: { source: channel === 'agent_chat' ? 'agent_chat_async' : channel },
      created_at,
      updated_at,
      last_user_message_at: messages.findLast(({ role }) => role === 'user')?.created_at,
      messages_count: messages.length,
    };
  }

  /** The credits that a run has cost. They are charged some seconds after its end; until then this is undefined. */
  function creditsOf(run: Run, { runs: ended = [] }: Conversation) {
    const end = Date.parse(`${ended.find(({ run_id }) => run_id === run.id)?.finished_at}Z`);
    return Date.now() - end > BOOKED_AFTER ? 1 + run.work().length * 0.7 : undefined;
  }

  /**
   * Adds a message to the run on which the agent is already working. Only for messages from the live team and the Core,
   * the app's two screens that show agents at work.
   */
  function joinRun(conversation: Conversation, run: Run, content: string) {
    run.steer(content);
    const metadata = { lane_input: 'joined' };
    store.write(conversation, { role: 'user', content, run_id: run.id, metadata });
    const messages = conversation.messages.slice(-1);
    const body = { accepted: true, conversation: { id: conversation.id }, run_id: run.id, followup: true };
    return { body: { ...body, messages } };
  }

  const routes: Routes = {
    'GET /api/agents/{agent}/conversations': (call) => {
      const listed = store.of(agentOf(call).id).filter(({ archived }) => !archived);
      return { body: { conversations: listed.slice(0, limitOf(call, 30)).map(summary) } };
    },
    'PATCH /api/agents/{agent}/conversations/{conversation}': (call) => {
      const conversation = conversationOf(call);
      const { title, pinned, archived, group, read } = call.body;
      store.change(conversation, {
        ...(typeof title === 'string' && { title }),
        ...(typeof pinned === 'boolean' && { pinned }),
        ...(typeof archived === 'boolean' && { archived, archived_at: timeNow() }),
        ...(typeof group === 'string' && { group }),
        ...(read === true && { unread: false }),
      });
      return { body: summary(conversation) };
    },
    'GET /api/agents/{agent}/conversations/{conversation}/messages': (call) => {
      const conversation = conversationOf(call);
      const live = liveRuns.get(conversation);
      const messages = conversation.messages.slice(-limitOf(call, 120));
      return {
        body: { messages, execution_plan: conversation.plan, active_run: live && { id: live.run.id } },
      };
    },
    'GET /api/agents/{agent}/conversations/{conversation}/messages/page': (call) => {
      const { messages } = conversationOf(call);
      const before = call.query.get('before_id');
      const end = before ? messages.findIndex(({ id }) => id === before) : messages.length;
      const start = Math.max(0, end - limitOf(call, 60));
      return { body: { messages: messages.slice(start, Math.max(0, end)), has_more: start > 0 } };
    },

    'POST /api/agents/{agent}/chat/start': (call) => {
      const agent = agentOf(call);
      const message = asText(call.body.message);
      if (!message) throw new Refusal(422, 'A message needs words');
      const { device_id, team_mission_input_request_id: question } = Object(call.body.metadata);
      const isFromCore = sourceOf(call) === 'core_screen';
      const isFromCanvas = sourceOf(call) === 'agents_live' || isFromCore;
      const known = call.body.conversation_id ? conversationOf(call, call.body.conversation_id) : undefined;
      const live = known && liveRuns.get(known)?.run;
      const asked = known && needs.questionIn(known);
      if (question && question !== asked?.id && live?.status() !== 'pending')
        throw new Refusal(409, 'The question no longer waits');
      if (isFromCanvas && known && live && (live.status() === 'running' || live.hasTeamAtWork()))
        return joinRun(known, live, message);
      if (live?.status() === 'running' || live?.hasTeamAtWork())
        throw new Refusal(409, 'The agent is still working on the last message');

      live?.end('run_completed'); // the paused run was waiting for this message
      const conversation = known ?? store.add(agent.id, message.slice(0, 60));
      store.change(conversation, { plan: undefined });
      if (asked) needs.closeQuestion(conversation, asked.id);
      const metadata = asked ? { reply_to_team_mission_input_request_id: asked.id } : {};
      store.write(conversation, { role: 'user', content: message, metadata });
      const turn = { agent, conversation, message, deviceId: asText(device_id), call };
      const messages = conversation.messages.slice(-1);
      const isTeamWish = agent.isManager && isFromCanvas && wantsTeam(message);
      const usual = isFromCore ? coreManager : isTeamWish ? teamBuilder : agent.script;
      const { id } = answer(turn, sceneFor(message) ?? asked?.then ?? usual);
      const isPaused = live && !isFromCanvas;
      const started = isPaused ? { run_id: live.id, followup_run_id: id } : { run_id: id };
      const ack = isFromCore ? 'Got it. I’ll see who can help.' : undefined;
      return { body: { accepted: true, conversation: { id: conversation.id }, messages, ack, ...started } };
    },
    'GET /api/agents/{agent}/runs': (call) => {
      const agent = agentOf(call);
      const own = [...runs.values()].filter((one) => one.agent === agent).slice(-limitOf(call, 15));
      const rows = own.reverse().map(({ run, conversation }) => ({
        id: run.id,
        conversation_id: conversation.id,
        status: run.status(),
        actor_type: conversation.handed_on_by ? 'agent' : 'owner',
        created_at: run.created_at,
        credits_burned: creditsOf(run, conversation),
      }));
      return { body: { runs: rows } };
    },
    'GET /api/agents/{agent}/runs/{run}/events': (call) => {
      const { run, call: begunBy } = readableRunOf(call);
      const afterId = call.query.get('after_id') ?? '';
      // the app's Core screen (`screens/core/`) follows no event stream, so it reads the pieces of the reply here
      const withSpeech = sourceOf(begunBy) === 'core_screen';
      return { body: { events: run.events(afterId, limitOf(call, 100), withSpeech) } };
    },
    'POST /api/agents/{agent}/runs/{run}/context-ack': (call) => {
      const { conversation } = runOf(call);
      const asked = conversation.messages.find(({ id }) => id === call.body.message_id);
      if (!asked) return { body: { accepted: false } };
      return { body: { accepted: true, text: `I’ll take care of this: ${asked.content.slice(0, 80)}` } };
    },
    'GET /api/agents/{agent}/runs/{run}/events/stream': (call) => {
      const { query, gone } = call;
      const seconds = Number(query.get('timeout_seconds') ?? 90);
      return { events: runOf(call).run.follow(query.get('after_id') ?? '', seconds, gone) };
    },
    'POST /api/agents/{agent}/runs/{run}/steer': (call) => {
      const { run, conversation } = runOf(call);
      const content = asText(call.body.note);
      if (!content) throw new Refusal(422, 'A note needs words');
      if (!run.steer(content)) return { body: { steered: false, reason: 'run_not_live' } };
      store.write(conversation, {
        role: 'user',
        content,
        run_id: run.id,
        metadata: { lane_input: 'joined' },
      });
      return { body: { steered: true } };
    },
    'POST /api/agents/{agent}/runs/{run}/cancel': (call) => {
      runOf(call).run.cancel();
      return { body: { cancelled: true } };
    },
  };

  return {
    routes,
    startWork,
    conversationOf,
    summary,
    /** The runs of a conversation, oldest first, including the active one. */
    loggedRuns(conversation: Conversation) {
      const live = liveRuns.get(conversation);
      return [...(conversation.runs ?? []), ...(live ? [loggedRun(live)] : [])];
    },
    /** Id of the active run, or else of the last one. */
    runIn: (conversation: Conversation) =>
      liveRuns.get(conversation)?.run.id ?? conversation.runs?.at(-1)?.run_id,
    liveStatuses: (agent: Agent) =>
      [...liveRuns.values()].filter((one) => one.agent === agent).map(({ run }) => run.status()),
    activeRuns: () =>
      [...liveRuns.values()].map(({ run, conversation, agent }) => ({
        id: run.id,
        title: conversation.title,
        agentName: agent.name,
      })),
    endRun(id: string, as: RunEnd = 'run_completed') {
      const found = runs.get(id);
      if (!found) throw new Refusal(404, `There is no run "${id}"`);
      found.run.end(as);
    },
    endAllRuns() {
      timers.stop();
      for (const { run } of runs.values()) run.end('run_cancelled');
    },
  };
}
