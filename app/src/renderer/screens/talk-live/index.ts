// Talk live: the owner speaks with an AI voice, to build an app, give work to an agent or just talk, or joins a meeting
// of agents.
import './talk-live.css';
import { busyButton } from '../../controls/busy-button.ts';
import { failedNote } from '../../controls/load-notes.ts';
import { iconEl } from '../../look/icons.ts';
import { route } from '../../../shared/platform-path.ts';
import {
  asRecord,
  asText,
  fill,
  h,
  openAddress,
  type Child,
  type MountedScreen,
  type ScreenContext,
} from '../host/index.ts';
import { openCall } from './call/index.ts';
import { sessionFor } from './call/session-for.ts';
import { callStage } from './call-stage.ts';
import { choiceRows, type Choices } from './choices.ts';
import { meetingView, type MeetingView } from './meeting/index.ts';
import { openRepaintedParts } from './repainted-parts.ts';
import { buildPreview } from './preview.ts';
import { voiceCalls, type Agent, type MeetingConfig } from './routes.ts';
import { openBuilds } from './tools/builds.ts';
import { openAgentRelay } from './tools/agent-relay.ts';
import { t } from './words.ts';

export { words } from './words.ts';

/** Another screen may open this one with `{ mode: 'agent', agent: id }`. */
export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const wish = asRecord(ctx.argument);
  const choices: Choices = {
    mode: wish.mode === 'agent' ? 'agent' : 'build',
    agent: asText(wish.agent),
    approvalMode: 'voice',
    persona: 'free',
    voice: 'marin',
  };
  let agents: Agent[] = [];
  let meetingConfig: MeetingConfig | undefined;
  let meeting: MeetingView | undefined;
  let isLoading = false;
  let loadFailure: unknown;

  const calls = voiceCalls(ctx);
  const call = openCall(ctx, calls, {
    session: () => sessionFor(choices, ctx.lang),
    began: () => relay.begin(),
    toolCalled(asked, answer) {
      if (asked.tool === 'progress') builds.tellProgress(answer);
      else if (asked.tool === 'approve') void relay.decideByVoice(asked.choice, answer);
      else if (asked.tool === 'ask') void relay.ask(asked.message, answer);
      else void builds.start(asked.instruction, answer);
    },
    changed: paint,
    statusChanged: () => stage.paintStatus(),
    transcriptChanged: () => stage.paintTranscript(),
  });
  const builds = openBuilds(ctx, calls, call.id, paintSoon);
  const relay = openAgentRelay(
    calls,
    { agent: () => choices.agent, decidesBy: () => choices.approvalMode },
    paint,
  );

  const { part, paint: paintParts } = openRepaintedParts();
  const agentName = () => agents.find(({ id }) => id === choices.agent)?.name;
  const header = part(
    'header.vt-head',
    () => [choices.mode, agentName(), builds.app()],
    () => [
      h('h2', t(`title_${choices.mode === 'meeting' ? 'chat' : choices.mode}`)),
      h('span.ns-faint', { dir: 'auto' }, subtitle()),
      builds.app() !== '' && openStudio(),
    ],
  );
  const subtitle = () => {
    if (choices.mode === 'agent') return agentName() || t('sub_pick_agent');
    return t(choices.mode === 'build' ? 'sub_build' : 'sub_chat');
  };
  const openStudio = () =>
    busyButton('ghost', t('open_studio'), () => openAddress(route`/apps/${builds.app()}/editor`));
  const note = part('.vt-note', builds.note, () => {
    if (!builds.note()) return null;
    const close = h('button.ghost.tiny-btn', {
      type: 'button',
      title: t('close'),
      ariaLabel: t('close'),
      onclick: builds.closeNote,
    });
    close.append(iconEl('close', 14));
    return [h('p', { role: 'status' }, builds.note()), close];
  });

  const stage = callStage({ ctx, part, call, builds, relay, choices });
  const preview = buildPreview(builds);
  const settings = part(
    '.vt-settings',
    () => [call.isOn(), choices, agents, meetingConfig?.enabled, isLoading, String(loadFailure)],
    () => {
      if (call.isOn()) return null;
      const hasFailed = loadFailure !== undefined;
      const found = { agents, hasMeeting: !!meetingConfig?.enabled, isLoading, hasFailed };
      return [choiceRows(choices, found, choose), hasFailed && failedNote(loadFailure, load)];
    },
  );
  const controls = part('.vt-controls', () => [call.isOn(), call.isMuted(), choices.mode], callButtons);
  const body = h('.vt-body', stage.node, preview.node);
  const talk = h('.vt-talk', h('.vt-scroll', body, settings), controls);
  const screen = h('.vt', header, note, talk, call.sound);

  function callButtons(): Child {
    if (!call.isOn()) {
      const key = `start_${choices.mode === 'meeting' ? 'chat' : choices.mode}` as const;
      const start = h('button.primary', { type: 'button', dataset: { act: 'call' }, onclick: startCall });
      return fill(start, iconEl('mic', 16), t(key));
    }
    const name = t(call.isMuted() ? 'unmute' : 'mute');
    const mute = h('button.vt-mute', {
      type: 'button',
      dataset: { act: 'mute' },
      title: name,
      ariaLabel: name,
      ariaPressed: String(call.isMuted()),
      onclick: call.toggleMute,
    });
    const end = h('button.danger', {
      type: 'button',
      dataset: { act: 'end' },
      title: t('end_title'),
      onclick: call.end,
    });
    return [
      fill(mute, iconEl(call.isMuted() ? 'micOff' : 'mic', 18)),
      fill(end, iconEl('stop', 14), t('end')),
    ];
  }

  function startCall() {
    if (choices.mode === 'agent' && !choices.agent) call.refuse(t('err_no_agent'));
    else void call.start();
  }

  function choose(change: Partial<Choices>) {
    Object.assign(choices, change);
    paint();
  }

  let isDue = false;
  /** While an app is being built, many small changes come each second, so several are painted at once. */
  function paintSoon() {
    if (isDue || ctx.signal.aborted) return;
    isDue = true;
    ctx.later(50, () => {
      isDue = false;
      paint();
    });
  }

  function paint() {
    if (ctx.signal.aborted) return;
    paintParts();
    stage.paint();
    preview.paint();
    preview.node.hidden = choices.mode !== 'build' || !(call.isOn() || builds.app() || builds.current());
    paintMeeting();
  }

  function paintMeeting() {
    if (choices.mode === 'meeting' && !meeting) {
      meeting = meetingView(ctx, calls, {
        agents: () => agents,
        config: meetingConfig,
        back: () => choose({ mode: 'agent' }),
      });
      talk.replaceWith(meeting.node);
      call.end();
    } else if (choices.mode !== 'meeting' && meeting) {
      meeting.node.replaceWith(talk);
      meeting.stop();
      meeting = undefined;
    }
    meeting?.paint();
  }

  root.append(screen);
  if (builds.resume()) choices.mode = 'build';

  async function load() {
    [isLoading, loadFailure] = [true, undefined];
    paint();
    const [roster, config] = await Promise.allSettled([calls.agents(), calls.meetingConfig()]);
    isLoading = false;
    if (roster.status === 'fulfilled') agents = roster.value;
    else loadFailure = roster.reason;
    // if the settings can't be read, no meetings are offered
    if (config.status === 'fulfilled') meetingConfig = config.value;
    choices.agent ||= agents[0]?.id ?? '';
    paint();
  }
  void load();

  return {
    refresh: load,
    placeOf: () => t(choices.mode === 'meeting' ? 'mode_meeting' : `title_${choices.mode}`),
  };
}
