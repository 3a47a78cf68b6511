// The panel for rebuilding an application, in four steps: choose its address, sign in, scan, review.
import './rebuild-an-app.css';
import { captureFailureWord, pauseFailure } from '../../../../shared/capture-failure.ts';
import type { CaptureStatus } from '../../../../shared/records/capture.ts';
import { keepFields } from '../../../controls/kept-fields.ts';
import { button, el } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { t, type CaptureWord } from '../../../words/capture-words.ts';
import { openPanel, refreshWith, untilPanelLeaves } from '../../ground/layout/index.ts';
import { panelCopy } from '../../ground/panel-copy.ts';
import { createSwitchingLiveView } from './live-view.ts';

export { words } from '../../../words/capture-words.ts';

const POLL_MS = 2500;
const guides = ['source', 'login', 'scan', 'build'] as const;
const states = ['login', 'running', 'paused', 'finishing', 'completed', 'stopped'] as const;

/** Reads the status again; set while the panel is open. */
let readAgain: (() => Promise<void>) | undefined;

/** Opens the panel. If it is already open, only its status is read again, since a capture may have ended. */
export const openSwitching = () => readAgain?.() ?? showPanel();

function showPanel() {
  const { switching } = qv2;
  let current: CaptureStatus = { active: false, status: 'idle' };
  let isPending = false;
  /** The text shown in place of the status while an action runs. */
  let doing: 'working' | 'sw_finishing' = 'working';
  let failed = '';
  let isLost = false;
  let builtFor = '';
  let isOpen = true;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const steps = guides.map((guide) => el('li', '', () => t(`sw_step_${guide}`)));
  const guideTitle = el('h2');
  const guideText = el('p', 'panel-hint');
  const address = h('input', {
    type: 'url',
    required: true,
    dir: 'ltr',
    id: 'sw-address',
    placeholder: 'https://app.example.com',
  });
  const openButton = h('button.primary', { type: 'submit' }, () => t('sw_open'));
  const form = h(
    'form.sw-form',
    h('label', { htmlFor: 'sw-address' }, () => t('sw_url')),
    h('.sw-form-row', address, openButton),
  );
  const kept = keepFields(form, { ...panelCopy('sw_title', 'address'), fields: { address } });
  form.onsubmit = (event) => {
    event.preventDefault();
    void act(async () => {
      await switching.open(address.value.trim());
      kept.end();
    });
  };
  const status = h('p.sw-status', { role: 'status' });
  const counts = el('p', 'panel-hint');
  const buttons = h('.sw-buttons');
  const live = createSwitchingLiveView();
  const error = h('p.sw-error', { role: 'alert', hidden: true });
  const retry = button('', () => t('request_retry'), read);
  const raw = el('pre');
  const details = h(
    'details.sw-details',
    h('summary', () => t('sw_details')),
    raw,
  );
  const panel = h(
    '.sw-panel.sw-unread',
    el('p', 'sw-intro', () => t('sw_intro')),
    h('ol.sw-steps', steps),
    error,
    retry,
    h('section', guideTitle, guideText),
    form,
    status,
    counts,
    buttons,
    live.node,
    el('p', 'panel-hint', () => t('sw_scope')),
    details,
  );
  openPanel('sw_title').append(panel);
  refreshWith(read);
  readAgain = read;
  untilPanelLeaves(() => {
    isOpen = false;
    readAgain = undefined;
    clearTimeout(timer);
  });

  async function read() {
    try {
      current = await switching.status();
      isLost = false;
    } catch {
      isLost = true;
    }
    panel.classList.remove('sw-unread');
    paint();
  }

  async function act(work: () => Promise<unknown>, what: typeof doing = 'working') {
    if (isPending) return;
    isPending = true;
    doing = what;
    failed = '';
    paint();
    try {
      await work();
      current = await switching.status();
      isLost = false;
    } catch (failure) {
      failed = (failure as Error).message;
    }
    isPending = false;
    paint();
  }

  async function poll() {
    if (!isOpen) return;
    if (!isPending) await read();
    if (isOpen) timer = setTimeout(() => void poll(), POLL_MS);
  }

  function paint() {
    if (!isOpen) return;
    const { active, needs_login, capture_id, captured = 0, last_error = '', origin, hindrance } = current;
    // an application that can't be captured counts as "idle", so that the owner can choose another
    const state = (!hindrance && states.find((one) => one === current.status)) || 'idle';
    const step =
      needs_login || state === 'login'
        ? 1
        : state === 'idle'
          ? 0
          : /running|paused|finishing/.test(state)
            ? 2
            : 3;
    for (const [at, node] of steps.entries()) {
      node.classList.toggle('done', at < step);
      node.ariaCurrent = at === step ? 'step' : null;
    }
    const guide = guides[step]!;
    const hasGaps = Boolean(current.gaps?.length || Object.keys(current.warnings ?? {}).length || last_error);
    const coverage =
      state !== 'completed' || !capture_id
        ? undefined
        : hasGaps
          ? 'source_incomplete'
          : captured === 1
            ? 'single_screen'
            : undefined;
    write(guideTitle, `sw_step_${guide}`);
    const isSigningInAgain = active && guide === 'login';
    const hint = isSigningInAgain ? 'sw_source_login' : (`sw_hint_${guide}` as const);
    write(guideText, coverage ? `sw_${coverage}_hint` : hint);
    write(
      status,
      isLost
        ? 'sw_status_lost'
        : isPending
          ? doing
          : current.out_of_sight
            ? 'sw_minimized'
            : `sw_${coverage ?? state}`,
    );
    status.hidden = state === 'idle' && !isPending && !isLost;
    localize(counts, () => `${t('sw_screens')}: ${captured}${origin ? ` · ${origin}` : ''}`);
    counts.hidden = !capture_id;
    form.hidden = active || state === 'login';
    const next = capture_id ? details : status;
    if (form.nextElementSibling !== next) next.before(form);
    live.update({ ...current, connection_lost: isLost });
    paintButtons(state);
    openButton.disabled = isPending;

    const reason = failed || (!isPending && hindrance) || pauseFailure(current);
    error.hidden = !reason && !isLost;
    write(error, isLost ? 'sw_status_lost' : captureFailureWord(reason));
    retry.hidden = !isLost;
    const { phase, pause_reason, queued, errors, gaps, readiness } = current;
    const told = { capture_id, phase, pause_reason, captured, queued, errors, gaps };
    raw.textContent = JSON.stringify({ ...told, detail: failed || last_error, readiness }, null, 2);
  }

  function paintButtons(state: string) {
    const { active, needs_login: isOut, captured = 0, origin = '' } = current;
    const key = JSON.stringify([state, isPending, active, isOut, captured > 0]);
    if (key === builtFor) return;
    builtFor = key;
    const make = (word: CaptureWord, work: () => Promise<unknown>, isMain = false) => {
      const made = button(
        isMain ? 'primary' : '',
        () => t(word),
        () => act(work, word === 'sw_stop' ? 'sw_finishing' : 'working'),
      );
      made.disabled = isPending || state === 'finishing';
      made.dataset.word = word;
      return made;
    };
    const isSigningIn = state === 'login';
    const had = (buttons.contains(document.activeElement) && document.activeElement) as HTMLElement | false;
    fill(
      buttons,
      isSigningIn &&
        (isOut ? make('sw_login_again', switching.focus, true) : make('sw_begin', switching.start, true)),
      state === 'running' && make('pause', switching.pause, true),
      state === 'paused' && !isOut && make('sw_start', switching.start, true),
      state === 'paused' && make('sw_login_again', () => switching.open(origin), isOut),
      (active || isSigningIn) && make('sw_show', switching.focus),
      (active || isSigningIn) && make(isSigningIn ? 'cancel' : 'sw_stop', switching.stop),
      captured > 0 && state !== 'running' && make('sw_review', switching.review, !active),
      !active && !isSigningIn && !captured && make('sw_history', switching.review),
    );
    if (had)
      (
        buttons.querySelector<HTMLElement>(`[data-word="${had.dataset.word}"]:enabled`) ??
        buttons.querySelector<HTMLElement>(':enabled')
      )?.focus();
  }

  paint();
  return poll();
}

/** Writes a text only if it has changed, since screen readers repeat an alert that is written again. */
function write(node: HTMLElement, key: CaptureWord) {
  if (node.dataset.word === key) return;
  node.dataset.word = key;
  localize(node, () => t(key));
}
