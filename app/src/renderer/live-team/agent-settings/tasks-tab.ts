// The "Tasks" tab of an agent's settings: its standing tasks, and the form for a new task.
import { newest } from '../../../shared/late-answers.ts';
import type { Method } from '../../../shared/records/screen.ts';
import { localDay } from '../../../shared/zoned-time.ts';
import { fill, h } from '../../shared/h.ts';
import { whileLocked } from '../../controls/locked-form.ts';
import { secondClick } from '../../controls/second-click.ts';
import { noteFocus } from '../../shared/replace-rows.ts';
import { schedOps } from '../live-model/polling.ts';
import type { Agent } from '../live-model/records.ts';
import { sendingText } from '../live-model/texts-being-sent.ts';
import { api, failureWords, HttpError } from '../page/platform-access.ts';
import { agentPath } from '../page/routes.ts';
import { enc, shortName } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { clockTime } from '../words/clock-time.ts';
import { t, tKey } from '../words/words.ts';
import {
  dayName,
  DAYS,
  newTaskBody,
  readTasks,
  schedText,
  SCHED_KINDS,
  todayDay,
  type SchedKind,
  type StandingTask,
} from './schedules.ts';
import { AGS, change, choicesOf, formOf, noteTyped } from './settings-state.ts';

const STARTED_AFTER = 2500;

/** Ids of tasks that are running now, kept when the settings close. */
const running = new Set<string>();

export function tasksTab({ id, name }: Agent): HTMLElement {
  const path = `${agentPath(id)}/tasks`;
  const list = h('.ag-tasks');
  const tab = h(
    '.ag-standing',
    list,
    taskForm(name, path, () => load()),
  );
  let tasks: StandingTask[] | undefined;
  /** Ids of tasks whose change is being saved. */
  const changing = new Set<string>();
  const begin = newest();

  async function load() {
    const isWanted = begin();
    const read = (status: string) =>
      api(`${path}?exclude_internal=1&limit=100&status=${status}`, { timeout: 30_000 });
    try {
      const found = readTasks(...(await Promise.all([read('active'), read('paused')])));
      if (!isWanted()) return;
      tasks = found;
    } catch (failure) {
      if (!isWanted()) return;
      if (AGS.id === id && failureWords(failure, 'x')) AGS.say(t('ag_loadFail'));
      if (!tasks) return fill(list); // the tasks couldn't be read, so don't say that there are none
    }
    draw();
  }

  function draw() {
    const focusAgain = noteFocus(list, 'button', 'key');
    if (!tasks) fill(list, h('p.muted', t('wt_loading')));
    else fill(list, tasks.length ? tasks.map(row) : h('p.muted', t('sc_none')));
    focusAgain();
  }

  function row(task: StandingTask) {
    const { isPaused, next } = task;
    const isOnce = task.schedule.type === 'once';
    const when = isPaused ? t('sc_paused') : !isOnce && next && t('sc_next', { when: clockTime(next) });
    const button = (act: string, words: string, disabled: boolean, onclick: () => unknown) =>
      h('button', { type: 'button', dataset: { key: `${act} ${task.id}` }, disabled, onclick }, words);
    const isBusy = changing.has(task.id);
    const status = isPaused ? 'active' : 'paused';
    const remove = button('delete', t('sc_del'), isBusy, () => {});
    const second = secondClick(
      remove,
      (isArmed) => (remove.textContent = t(isArmed ? 'sc_delSure' : 'sc_del')),
    );
    remove.onclick = (click) => second.confirms(click) && send(task, { method: 'DELETE' });
    return h(
      '.ag-task',
      { class: isPaused && 'paused' },
      h('b', { dir: 'auto' }, task.words),
      h('small.muted', [schedText(task), when].filter(Boolean).join(' · ')),
      h(
        '.ag-task-acts',
        button('run', t('sc_runNow'), running.has(task.id), () => runNow(task)),
        button('pause', t(isPaused ? 'ag_resume' : 'ag_pause'), isBusy, () =>
          send(task, { method: 'PUT', body: { status } }),
        ),
        remove,
      ),
    );
  }

  async function send(task: StandingTask, request: { method: Method; body?: object }) {
    if (changing.has(task.id)) return;
    changing.add(task.id);
    draw();
    const options = { ...request, timeout: 30_000 };
    if (await change(() => api(`${path}/${enc(task.id)}`, options))) schedOps(0);
    changing.delete(task.id);
    await load();
  }

  /** Runs a task now. The platform answers only when the run is over, which may take many minutes. */
  async function runNow(task: StandingTask) {
    if (running.has(task.id)) return;
    running.add(task.id);
    draw();
    const started = setTimeout(() => toast(t('sc_started')), STARTED_AFTER);
    const pressedAt = Date.now();
    schedOps(1500);
    try {
      const options = { method: 'POST', body: {}, timeout: 900_000, lane: 'long', mayLetGo: true } as const;
      await api(`${path}/${enc(task.id)}/run-now`, options);
    } catch (failure) {
      const status = failure instanceof HttpError ? failure.status : 0;
      const isEarly = Date.now() - pressedAt < STARTED_AFTER;
      if (isEarly) clearTimeout(started);
      const detail = failureWords(failure, `HTTP ${status}`);
      // `detail` is empty if the page is about to be replaced by the sign-in page
      if (detail && status >= 400 && status < 500) toast(t('sc_runFail', { detail }));
      // no message if the connection is lost later: the run may still go on
      else if (detail && isEarly) toast(t('sc_unsure'));
    }
    running.delete(task.id);
    if (AGS.id === id && tab.isConnected) await load();
  }

  draw();
  void load();
  return tab;
}

function taskForm(agentName: string, path: string, added: () => Promise<unknown>) {
  const choices = choicesOf(AGS.id);
  const kept = (key: string, control: HTMLInputElement, start: string) => {
    control.value = choices.get(key) ?? start;
    control.addEventListener('input', () => choices.set(key, control.value));
    return control;
  };
  const placeholder = t('sc_whatPh', { name: shortName(agentName) });
  const look = { rows: 3, maxLength: 4000, dir: 'auto', placeholder, 'aria-label': t('sc_new') };
  const what = h('textarea', { ...look, value: AGS.draft.get('sc_what') ?? '' });
  what.oninput = () => noteTyped('sc_what', what.value, '');
  const time = kept('sc_time', h('input', { type: 'time', 'aria-label': t('sc_time') }), '09:00');
  const tomorrow = localDay(1);
  const date = kept('sc_date', h('input', { type: 'date', 'aria-label': t('sc_date') }), tomorrow);
  let kind = (choices.get('sc_kind') ?? 'daily') as SchedKind;
  const days = new Set((choices.get('sc_days') ?? String(todayDay())).split(',').map(Number));

  const dayButtons = h(
    '.sc-days',
    { role: 'group', 'aria-label': t('sc_days') },
    DAYS.map((day) => {
      const button = h('button', { type: 'button', 'aria-pressed': String(days.has(day)) }, dayName(day));
      button.onclick = () => {
        if (!days.has(day)) days.add(day);
        else if (days.size > 1) days.delete(day); // at least one day stays chosen
        button.ariaPressed = String(days.has(day));
        choices.set('sc_days', [...days].join());
      };
      return button;
    }),
  );
  const kinds = h(
    '.segmented',
    SCHED_KINDS.map((one) =>
      h('button', { type: 'button', onclick: () => choose(one) }, tKey(`sc_k_${one}`)),
    ),
  );
  const when = h('.sc-when');
  function choose(chosen: SchedKind) {
    kind = chosen;
    choices.set('sc_kind', kind);
    [...kinds.children].forEach((button, at) => (button.ariaPressed = String(SCHED_KINDS[at] === kind)));
    fill(when, { daily: [time], weekly: [dayButtons, time], hourly: [], once: [date, time] }[kind]);
  }
  choose(kind);

  async function add() {
    const words = what.value.trim();
    if (!words) return what.focus();
    if (AGS.busy) return;
    const wish = { what: words, kind, time: time.value || '09:00', date: date.value, days: [...days] };
    const body = newTaskBody(wish);
    if (!body) return AGS.say(t('sc_past'));
    const place = { form: formOf(AGS.id), place: 'sc_what', text: what.value };
    const create = (changeId?: string) => api(path, { method: 'POST', body, timeout: 30_000, changeId });
    const isSaved = await whileLocked(form, () => change(() => sendingText(place, create)));
    if (isSaved) {
      what.value = '';
      AGS.draft.delete('sc_what');
      toast(t('sc_added'));
      schedOps(0);
    }
    await added();
  }

  const form = h(
    '.sc-form',
    h('h3', t('sc_new')),
    what,
    kinds,
    when,
    h('footer.sheet-foot', h('button.primary', { type: 'button', onclick: add }, t('sc_add'))),
  );
  return form;
}
