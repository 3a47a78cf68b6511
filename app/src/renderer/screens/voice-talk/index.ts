// Talk live: a call with a realtime model that builds an app, speaks with an agent or chats, or a meeting of agents.
import { firstClickOnly } from '../../controls/first-click-only.ts';
import './voice-talk.css';
import { busyButton } from '../../controls/busy-button.ts';
import { failedNote } from '../../controls/load-notes.ts';
import { shortAtFirst } from '../../controls/short-at-first.ts';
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
import { buildInstructions, personaInstructions } from './call/instructions.ts';
import { choiceRows, type Choices } from './choices.ts';
import { meetingView, type MeetingView } from './meeting/index.ts';
import { openParts } from './parts.ts';
import { buildPreview } from './preview.ts';
import { voiceCalls, type Agent, type MeetingConfig, type VoiceSession } from './routes.ts';
import { openBuilds } from './tools/builds.ts';
import { openRelay } from './tools/relay.ts';
import { wave } from './wave.ts';
import { t } from './words.ts';

export { words } from './words.ts';

const SHORT = 220;

/** Another screen may open it with `{ mode: 'agent', agent: id }`. */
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
    session,
    began: () => relay.begin(),
    toolCalled(asked, answer) {
      if (asked.tool === 'progress') builds.tellProgress(answer);
      else if (asked.tool === 'approve') void relay.decideByVoice(asked.choice, answer);
      else if (asked.tool === 'ask') void relay.ask(asked.message, answer);
      else void builds.start(asked.instruction, answer);
    },
    changed: paint,
    statusChanged: paintStatus,
    transcriptChanged: paintTranscript,
  });
  const builds = openBuilds(ctx, calls, call.id, paintSoon);
  const relay = openRelay(
    ctx,
    calls,
    { agent: () => choices.agent, decidesBy: () => choices.approvalMode },
    paint,
  );

  function session(): VoiceSession {
    const { mode, agent, persona, voice, approvalMode: approval_mode } = choices;
    if (mode === 'agent') return { mode, agent_id: agent, voice, approval_mode };
    if (mode === 'build') return { mode, instructions: buildInstructions(ctx.lang), voice, approval_mode };
    return { mode: 'chat', instructions: personaInstructions(persona, ctx.lang), voice, approval_mode };
  }

  const { part, paint: paintParts } = openParts();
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

  const waves = wave(ctx, call.status, call.pitches);
  const status = h('p.vt-status', { role: 'status' });
  const transcript = h('.vt-transcript', {
    hidden: true,
    tabIndex: 0,
    role: 'log',
    ariaLabel: t('transcript'),
  });
  const stage = h(
    'section.vt-stage',
    waves,
    status,
    part(
      '.vt-line',
      () => builds.current()?.phase,
      () =>
        builds.current() && [
          h('strong', t('building')),
          ' ',
          h('span', { dir: 'auto' }, builds.current()!.phase),
        ],
    ),
    part(
      '.vt-asks',
      () => [relay.pending(), relay.isDeciding(), relay.failure(), choices.approvalMode],
      approvalCard,
    ),
    part(
      'p.vt-hint',
      () => [choices.mode, call.isOn(), call.error()],
      () => !call.isOn() && !call.error() && t(`hint_${choices.mode === 'meeting' ? 'chat' : choices.mode}`),
    ),
    part('.vt-unlock', call.needsUnlock, () =>
      call.needsUnlock() ? busyButton('primary', t('unlock'), call.unlock) : null,
    ),
    transcript,
  );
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
  const body = h('.vt-body', stage, preview.node);
  const talk = h('.vt-talk', h('.vt-scroll', body, settings), controls);
  const screen = h('.vt', header, note, talk, call.sound);

  function approvalCard(): Child {
    const asked = relay.pending();
    if (!asked) return null;
    const decide = (key: 'approve' | 'reject', className: string) =>
      firstClickOnly(
        h(
          'button',
          {
            type: 'button',
            class: className,
            dataset: { act: key },
            ariaBusy: relay.isDeciding() && 'true',
            onclick: () => relay.decide(key === 'approve'),
          },
          t(key),
        ),
      );
    return h(
      '.ns-card.vt-approval',
      h('h3', t('approval_title')),
      asked.summary && h('p', { dir: 'auto' }, asked.summary),
      asked.words && shortAtFirst(asked.words, SHORT),
      relay.failure() && h('p.failure', { role: 'alert' }, relay.failure()),
      h('.ns-row', decide('approve', 'primary'), decide('reject', '')),
      choices.approvalMode === 'voice' && h('p.ns-faint', t('approval_hint')),
    );
  }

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
      fill(firstClickOnly(mute), iconEl(call.isMuted() ? 'micOff' : 'mic', 18)),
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

  function paintStatus() {
    const words = call.error() || t(`status_${call.status()}`);
    if (status.textContent !== words) status.textContent = words;
    status.classList.toggle('bad', call.error() !== '');
  }

  function paintTranscript() {
    const lines = call.transcript();
    transcript.hidden = !lines.length;
    // the lines only grow, so that a text being read or selected stays where it is
    while (transcript.childElementCount > lines.length) transcript.lastElementChild?.remove();
    for (const [at, { role, text }] of lines.entries()) {
      const row = transcript.children[at] ?? transcript.appendChild(h('p', { dir: 'auto' }));
      row.className = role;
      if (row.textContent !== text) row.textContent = text;
    }
    transcript.scrollTop = transcript.scrollHeight;
  }

  let isDue = false;
  /** A build tells many small things a second. */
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
    paintStatus();
    paintTranscript();
    preview.paint();
    waves.classList.toggle('live', call.isOn());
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
    // a platform that doesn't tell of meetings offers none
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
