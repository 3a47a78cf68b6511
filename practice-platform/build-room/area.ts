// The build room, where the owner asks the builder, an agent of the platform itself, for apps and other things. Each
// account has one builder, whose work is scripted.
import type { Ground } from '../ground.ts';
import type { Account } from '../accounts/accounts.ts';
import { openAppStore, type App } from '../apps/app-store.ts';
import { openAppContents } from '../apps/contents-store.ts';
import { readFile } from '../conversations/attachments.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { asText, businessOf, limitOf, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';
import { openBuilds } from '../app-builder/builds.ts';
import { madeFile } from './files.ts';
import { readyConversations } from './ready-rooms.ts';
import {
  BUILDER,
  newConversation,
  openRoom,
  say,
  type Room,
  type RoomConversation,
  type Run,
} from './rooms.ts';
import { startRun, type Approval } from './run.ts';
import { sceneFor } from './scenes.ts';

const CAPABILITIES =
  'app landing agent whatsapp-marketing email-marketing contracts campaign-images video slideshow zoom audio-analysis avatar'.split(
    ' ',
  );
const KEPT_EVENTS = 200;

export function open({ accounts, shared }: Ground) {
  const rooms = new Map<Account, Room>();
  const approvals = new Map<string, Approval>();
  const answers = new Map<string, object>();
  const apps = shared(openAppStore);
  const contents = shared(openAppContents);
  const builds = shared(openBuilds);
  const state = { isOpen: true, cutAfter: 0, jobsAnswer: true, stopsSurely: true };

  function roomOf(call: Call): Room {
    const account = accounts.accountOf(call);
    if (!state.isOpen) throw new Refusal(403, 'The build room is not part of your plan.');
    const room = rooms.get(account) ?? openRoom(account.id === 'owner-dana' ? readyConversations() : []);
    rooms.set(account, room);
    return room;
  }

  function conversationIn({ conversations }: Room, id: string): RoomConversation {
    const found = conversations.find((one) => one.id === id);
    if (!found) throw new Refusal(404, 'Conversation not found');
    return found;
  }

  function runOf(call: Call): Run {
    const found = roomOf(call)
      .conversations.flatMap(({ runs }) => runs)
      .find(({ id }) => id === call.ids.run);
    if (!found) throw new Refusal(404, 'Run not found');
    return found;
  }

  const summary = ({ id, title }: RoomConversation) => ({ id, title });

  function build(call: Call, name: string, prompt: string) {
    const { id: owner_id } = accounts.accountOf(call);
    const app: App = {
      id: `app_${crypto.randomUUID().slice(0, 8)}`,
      name,
      tagline: prompt.slice(0, 120),
      published: false,
      access_role: 'owner',
      owner_id,
      updated_date: timeNow(),
    };
    apps.appsOf(owner_id, businessOf(call.headers)).unshift(app);
    return { app, job: builds.begin(app, contents.begin(app), { prompt, isTalk: false, palette: {} }) };
  }

  function begin(call: Call, room: Room, conversation: RoomConversation, message: string): Run {
    const scene = sceneFor(message, { build: (name, prompt) => build(call, name, prompt) });
    const run = startRun(room, conversation, message, scene, { approvals, onEnd });
    conversation.runs.push(run);
    return run;
    function onEnd() {
      const next = waiting.get(conversation)?.shift();
      next?.();
    }
  }
  /** Functions that begin to answer the messages that arrived while the builder was at work. */
  const waiting = new Map<RoomConversation, (() => void)[]>();

  function send(call: Call) {
    const room = roomOf(call);
    const { message, conversation_id, client_request_id } = call.body;
    const text = asText(message);
    const request = asText(client_request_id);
    if (!text) throw new Refusal(422, 'A message needs words');
    const known = answers.get(request);
    if (known) return { body: known };

    const conversation = asText(conversation_id)
      ? conversationIn(room, asText(conversation_id))
      : newConversation(text.slice(0, 60));
    const others = room.conversations.filter((one) => one !== conversation);
    room.conversations.splice(0, Infinity, conversation, ...others);
    const said = say(conversation, 'user', text, { client_request_id: request });
    const active = conversation.runs.find(({ status }) => status === 'running');
    const isHeld = active && !conversation.workspace.assignments.some(({ status }) => status === 'working');
    if (isHeld) {
      const queue = waiting.get(conversation) ?? [];
      waiting.set(conversation, queue);
      queue.push(() => begin(call, room, conversation, text));
    }
    const run = isHeld ? active : begin(call, room, conversation, text);
    const answer = {
      conversation: summary(conversation),
      messages: [said],
      run_id: run.id,
      followup: !!isHeld,
      followup_run_id: isHeld ? run.id : undefined,
    };
    answers.set(request, answer);
    return { body: answer };
  }

  async function* cutEarly(events: AsyncIterable<unknown>) {
    let told = 0;
    for await (const event of events) {
      yield event;
      if (++told === state.cutAfter) throw new Refusal(500, 'The stream was cut');
    }
  }

  function decide(call: Call, isApproved: boolean) {
    roomOf(call);
    const approval = approvals.get(call.ids.approval ?? '');
    if (!approval) throw new Refusal(404, 'Approval not found');
    if (approval.status !== 'pending') throw new Refusal(409, 'This was already decided.');
    approval.decide(isApproved);
    return { body: { approval: { id: approval.id, status: approval.status }, live_run_id: approval.run.id } };
  }

  const routes: Routes = {
    'GET /api/workroom/access': (call) => {
      const { id } = accounts.accountOf(call);
      const capabilities =
        id === 'owner-dana' ? CAPABILITIES : CAPABILITIES.slice(0, 2).map((one) => ({ id: one }));
      return { body: { enabled: !!state.isOpen, account_id: id, capabilities } };
    },
    'GET /api/tandrel/bootstrap': (call) => {
      const room = roomOf(call);
      const wanted = call.query.get('conversation_id') ?? 'new';
      const base = { agent_id: BUILDER, conversations: room.conversations.map(summary) };
      if (wanted === 'new') return { body: { ...base, conversation: null, workspace: null, messages: [] } };
      const conversation = conversationIn(room, wanted);
      const { messages, events, runs, jobs, workspace } = conversation;
      const told = runs.flatMap(({ log }) =>
        log
          .newest('', KEPT_EVENTS)
          .reverse()
          .filter(({ event_type }) => !asText(event_type).startsWith('assistant_stream')),
      );
      return {
        body: {
          ...base,
          conversation: summary(conversation),
          workspace,
          messages,
          task_events: [...events, ...told],
          child_jobs: jobs.map((job) => job.answer()),
          product_jobs: [],
          active_runs: runs.filter((run) => run.isActive()).map(({ id }) => ({ id })),
        },
      };
    },
    'POST /api/tandrel/messages': send,
    'POST /api/tandrel/attachments': (call) => {
      roomOf(call);
      return readFile(call);
    },
    'GET /api/tandrel/events/stream': (call) => ({
      events: roomOf(call).follow(call.query.get('after_id') ?? '', call.gone),
    }),
    'GET /api/tandrel/runs/{run}/events/stream': (call) => ({
      events: cutEarly(runOf(call).log.follow(call.query.get('after_id') ?? '', 600, call.gone)),
    }),
    'GET /api/tandrel/runs/{run}/events': (call) => ({
      body: { events: runOf(call).log.next(call.query.get('after_id') ?? '', limitOf(call, 120)) },
    }),
    'GET /api/tandrel/child-jobs/{job}': (call) => {
      const job = roomOf(call)
        .conversations.flatMap(({ jobs }) => jobs)
        .find(({ id }) => id === call.ids.job);
      return { body: state.jobsAnswer && job ? job.answer() : { found: false } };
    },
    'POST /api/tandrel/approvals/{approval}/approve': (call) => decide(call, true),
    'POST /api/tandrel/approvals/{approval}/reject': (call) => decide(call, false),
    [`POST /api/agents/${BUILDER}/runs/{run}/cancel`]: (call) => {
      runOf(call).cancel();
      return { body: { cancelled: true, unconfirmed: !state.stopsSurely } };
    },
    'GET /api/uploads/workroom/{name}': (call) => {
      accounts.accountOf(call);
      return madeFile(call.ids.name ?? '');
    },
    'POST /control/workroom': onPress(
      ({ name = '', value }) => void Object.assign(state, { [name]: Number(value) }),
    ),
  };

  const button = (name: keyof typeof state, value: number, words: string) => html`
    <form method="post" action="/control/workroom">
      <input type="hidden" name="name" value="${name}" />
      <button name="value" value="${String(value)}">${words}</button>
    </form>
  `;
  const section = () => html`
    <h2>Build room</h2>
    ${button('isOpen', state.isOpen ? 0 : 1, state.isOpen ? 'Take the access away' : 'Give access')}
    ${button('cutAfter', state.cutAfter ? 0 : 6, state.cutAfter ? 'Let streams run' : 'Cut streams after 6 events')}
    ${button('jobsAnswer', state.jobsAnswer ? 0 : 1, state.jobsAnswer ? 'Jobs stop answering' : 'Jobs answer again')}
    ${button('stopsSurely', state.stopsSurely ? 0 : 1, state.stopsSurely ? 'Leave stops unconfirmed' : 'Confirm stops')}
  `;

  function end() {
    for (const { conversations } of rooms.values())
      for (const { runs } of conversations) for (const run of runs) if (run.isActive()) run.cancel();
  }

  return {
    routes,
    controls: {
      /** With `cutAfter`, each event stream of a run breaks after this many events; 0 stops that. */
      set: (change: Partial<typeof state>) => void Object.assign(state, change),
      /** Sends an event that makes the app read this conversation again, although nothing has changed. */
      tellNews(conversation_id: string) {
        for (const room of rooms.values())
          room.tell({ id: crypto.randomUUID(), event_type: 'execution_plan', conversation_id });
      },
      /** Adds this many images to the results of a conversation of the first owner. */
      addResults(conversation: string, count: number) {
        const room = [...rooms.values()].find(({ conversations }) =>
          conversations.some(({ id }) => id === conversation),
        );
        const artifacts = Array.from({ length: count }, (_, at) => ({
          url: `/api/uploads/workroom/image-${at}.png`,
          title: `Image ${at}`,
        }));
        if (room) conversationIn(room, conversation).workspace.artifacts.push(...artifacts);
      },
    },
    section,
    end,
  } satisfies Area;
}
