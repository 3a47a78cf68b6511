// A meeting: several agents talk with each other, while the owner listens, speaks and gives them tasks.
import { route } from '../../../../shared/platform-path.ts';
import { copiesIn } from '../../../controls/working-copy.ts';
import { iconEl } from '../../../look/icons.ts';
import { isComposing } from '../../../shared/keys.ts';
import { fill, h, type Child, type ScreenContext } from '../../host/index.ts';
import { openRepaintedParts } from '../repainted-parts.ts';
import type { Agent, Calls, MeetingConfig } from '../routes.ts';
import { t } from '../words.ts';
import { openListening } from './listening.ts';
import { openMeeting, type MeetingLine } from './session.ts';

const OFF: MeetingConfig = { enabled: false, voices: [], max_agents: 0 };
/** The platform's setting that turns meetings on. */
const FLAG = 'QVE2_VOICE_MEETING_ENABLED=1';

interface Around {
  agents(): Agent[];
  config: MeetingConfig | undefined;
  /** Leaves the meeting, and shows the call with a single agent instead. */
  back(): void;
}

export type MeetingView = ReturnType<typeof meetingView>;

export function meetingView(ctx: ScreenContext, calls: Calls, { agents, config: known, back }: Around) {
  let config = known ?? OFF;
  let isGone = false;
  let isListening = false;
  /** The id of the agent for whom the owner is writing a task. */
  let taskFor = '';

  const meeting = openMeeting(ctx, calls, () => config, paint);
  const listening = openListening(ctx.lang, {
    listening(isOn) {
      isListening = isOn;
      paint();
    },
    heard: meeting.ownerSaid,
    failed: () => meeting.say(t('meeting_no_stt')),
  });

  const { part, paint: paintParts } = openRepaintedParts();
  const pickedIds = () => meeting.picked().map(({ id }) => id);
  const log = h('.vt-transcript.vt-meeting-log', { tabIndex: 0, role: 'log', ariaLabel: t('transcript') });
  const drawn: MeetingLine[] = [];
  const content = h(
    '.vt-meeting-room',
    h('p.vt-hint', h('strong', t('meeting_intro_title')), ' ', t('meeting_intro')),
    part('.vt-picker', () => [meeting.isRunning(), agents(), pickedIds()], picker),
    part(
      '.vt-controls',
      () => [meeting.isRunning(), meeting.isPaused(), isListening, pickedIds()],
      meetingButtons,
    ),
    part('.vt-task', () => [meeting.isRunning(), taskFor], taskBox),
    part('.ns-row', meeting.tasks, () =>
      meeting.tasks().map(({ name }) => h('span.ns-badge.accent', t('meeting_task_running', { name }))),
    ),
    part(
      '.vt-problem',
      meeting.error,
      () => meeting.error() && h('p.failure', { role: 'alert' }, meeting.error()),
    ),
    log,
  );
  const off = h('.empty', h('strong', t('meeting_off')), h('p', t('meeting_off_how', { flag: FLAG })));
  const place = part(
    '.vt-meeting-place',
    () => config.enabled,
    () => (config.enabled ? content : off),
  );
  const backButton = h('button.ghost', { type: 'button', dataset: { act: 'back' }, onclick: back });
  const node = h('.vt-meeting', fill(backButton, iconEl('chevron', 14), t('back_modes')), place);

  function picker(): Child {
    if (meeting.isRunning()) return null;
    const picked = meeting.picked();
    const label = t('meeting_count', { n: picked.length, max: meeting.most() });
    return [
      h(
        '.vt-field',
        h('span', label),
        h(
          '.vt-options',
          { role: 'group', ariaLabel: label },
          agents().map((agent) => {
            const isPicked = picked.some(({ id }) => id === agent.id);
            return h(
              'button',
              {
                type: 'button',
                dataset: { pick: agent.id },
                ariaPressed: String(isPicked),
                onclick: () => meeting.toggle(agent),
              },
              isPicked && iconEl('check', 14),
              h('span', { dir: 'auto' }, agent.name || t('agent')),
            );
          }),
        ),
      ),
      picked.map(({ id, name, voice, color }) => {
        const select = h(
          'select',
          { ariaLabel: `${t('voice')}: ${name}` },
          [...new Set([...meeting.voices(), voice])].map((one) => h('option', { value: one }, one)),
        );
        select.value = voice;
        select.onchange = () => meeting.giveVoice(id, select.value);
        return h(
          'label.vt-pick',
          h('i', { style: { background: color } }),
          h('span', { dir: 'auto' }, name),
          h('span.ns-faint', t('voice')),
          select,
        );
      }),
    ];
  }

  function meetingButtons(): Child {
    const button = (
      act: string,
      icon: string,
      words: string,
      onclick: () => void,
      props: Record<string, unknown> = {},
    ) => h('button', { type: 'button', dataset: { act }, onclick, ...props }, iconEl(icon, 14), words);
    if (!meeting.isRunning())
      return button('start', 'play', t('meeting_start'), meeting.start, { class: 'primary' });
    const isPaused = meeting.isPaused();
    return [
      button('pause', isPaused ? 'play' : 'pause', t(isPaused ? 'resume' : 'pause'), meeting.togglePause),
      button('end', 'stop', t('meeting_end'), end, { class: 'danger' }),
      button('talk', 'mic', t(isListening ? 'status_listening' : 'meeting_talk'), listening.listen, {
        ariaPressed: String(isListening),
      }),
      h(
        '.ns-row.vt-tasks',
        meeting.picked().map(({ id, name }) =>
          button('task', 'search', name, () => writeTask(id), {
            class: 'ghost',
            title: t('meeting_dispatch_title', { name }),
          }),
        ),
      ),
    ];
  }

  function end() {
    taskFor = '';
    listening.stop();
    meeting.end();
  }

  const tasks = copiesIn<{ text: string }>(
    (id) => ctx.copyOf('meeting task', id, route`/api/agents/${id}`),
    ctx.onLeave,
  );

  function writeTask(id: string) {
    taskFor = id;
    paint();
    node.querySelector<HTMLInputElement>('.vt-task input')?.focus();
  }

  function taskBox(): Child {
    const agent = meeting.picked().find(({ id }) => id === taskFor);
    if (!agent || !meeting.isRunning()) return null;
    const words = t('meeting_task_ph', { name: agent.name });
    const { id } = agent;
    const value = tasks.get(id)?.text ?? '';
    const box = h('input', { type: 'text', placeholder: words, ariaLabel: words, dir: 'auto', value });
    const send = h('button.primary', { type: 'submit', disabled: !value.trim() }, t('send'));
    box.oninput = () => {
      send.disabled = !box.value.trim();
      tasks.set(id, { text: box.value });
    };
    function drop() {
      tasks.delete(id);
      writeTask('');
    }
    box.onkeydown = (event) => {
      if (event.key === 'Enter' && isComposing(event)) event.preventDefault();
    };
    const submit = (event: SubmitEvent) => {
      event.preventDefault();
      const task = box.value.trim();
      if (!task) return;
      drop();
      void meeting.sendOff(agent.id, task);
    };
    const cancel = h('button', { type: 'button', onclick: drop }, t('cancel'));
    return h('form.ns-row', { onsubmit: submit }, h('.ns-grow', box), send, cancel);
  }

  function paintLog() {
    const lines = meeting.lines();
    if (!lines.length) {
      drawn.length = 0;
      return void fill(log, h('p.ns-faint', t(meeting.isRunning() ? 'meeting_starting' : 'meeting_empty')));
    }
    if (drawn.at(-1) === lines.at(-1)) return;
    if (!drawn.length) fill(log);
    // only new lines are added, so that a line being read stays in place
    const known = drawn.filter((line) => lines.includes(line)).length;
    while (log.childElementCount > known) log.firstElementChild?.remove();
    log.append(...lines.slice(known).map(drawLine));
    drawn.splice(0, Infinity, ...lines);
    log.scrollTop = log.scrollHeight;
  }

  async function readConfig() {
    const answer = await calls.meetingConfig().catch(() => OFF);
    config = answer;
    paint();
  }

  function paint() {
    if (isGone || ctx.signal.aborted) return;
    paintParts();
    paintLog();
  }

  function stop() {
    isGone = true;
    listening.stop();
    meeting.leave();
  }

  ctx.onLeave(stop);
  void readConfig();
  return { node, paint, stop };
}

function drawLine({ speaker, text, color, kind }: MeetingLine) {
  const name = h('strong', { dir: 'auto', style: kind === 'owner' ? {} : { '--speaker': color } });
  fill(name, kind === 'dispatch' && iconEl('search', 12), speaker);
  return h('div', { class: kind }, name, h('p', { dir: 'auto' }, text));
}
