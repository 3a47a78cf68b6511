// The updates panel: the running version, the state of updating with a suitable button, and the release notes.
import type { UpdateStatus } from '../../../../shared/records/update.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { onOff } from '../../../controls/on-off.ts';
import { settingRow } from '../../../controls/setting-row.ts';
import { button, el } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { mayDropWork } from '../../../shared/unsaved-work.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { isolate } from '../../../words/isolate.ts';
import { openPanel, untilPanelLeaves } from '../../ground/layout/index.ts';
import {
  refreshUpdateState,
  takeUpdateState,
  updateState,
  updateStateLine,
} from '../../ground/notices/index.ts';
import { alertLine, downloadButton, markBusy, notesPart, progressPart, say } from './parts.ts';
import { isUnderWay, runUpdateNow, updateNowBusy, updateNowError } from './update-now.ts';
import { t } from './words.ts';

let paint: ((state: UpdateStatus) => void) | undefined;

export function paintUpdatesPanel(state: UpdateStatus) {
  paint?.(state);
}

export async function openUpdates() {
  const body = openPanel('updates_title');
  const [standing, automatic] = [standingPart(), automaticPart()];
  const [offered, running] = [notesPart({ heading: 'h2' }), notesPart({ heading: 'h2' })];
  body.append(h('.updates-panel', standing.node, offered.node, automatic.node, running.node));
  paint = (state) => {
    standing.show(state);
    offered.show(state.update);
    automatic.show(state);
  };
  untilPanelLeaves(() => (paint = undefined));
  const known = updateState();
  if (known) paint(known);
  // if reading fails, the panel keeps the last state and shows no release notes
  await Promise.allSettled([refreshUpdateState(), qv2.releaseNotes().then(running.show)]);
}

function standingPart() {
  const title = el('h2');
  const sentence = h('p', { id: 'updates-state' });
  const progress = progressPart();
  const failure = alertLine();
  const hint = el('p', 'panel-hint', () => t('update_restart_hint'));
  const tell = (why: () => string) => say(refusal, why);
  const refusal = alertLine();

  const restart = busyButton(
    'primary',
    () => t('update_restart'),
    async () => {
      if (!(await mayDropWork())) return;
      const answer = await qv2.updateApply().catch(() => null);
      const reason = answer?.ok === false ? answer.reason : '';
      const refused = () => t(reason === 'switching_active' ? 'sw_update_blocked' : 'update_restart_failed');
      tell(() => (answer?.ok ? '' : reason === 'no_room' ? friendlyError('ENOSPC: no room') : refused()));
    },
  );
  const install = button('primary', undefined, runUpdateNow);
  const download = downloadButton(() => t('update_download_full'), tell);
  const check = button('', undefined, async () => {
    if (check.ariaBusy) return;
    tell(() => '');
    await qv2
      .updateCheck()
      .then(takeUpdateState, (why: unknown) => tell(() => friendlyError(why, 'updates_error')));
  });
  const actions = h('.update-actions', restart, install, download, check);

  function show(state: UpdateStatus) {
    const { phase, supported, update } = state;
    const hadFocus = actions.contains(document.activeElement);
    const isReady = phase === 'ready';
    const needsInstaller = phase === 'full_install' && Boolean(update?.download_url);
    const isChecking = phase === 'checking' || phase === 'downloading';
    say(title, () => t('updates_running', { version: isolate(state.running_version) }));
    say(sentence, () => updateStateLine(state));
    progress.show(state, isUnderWay(state));
    progress.node.classList.toggle('bar-only', isChecking); // the sentence already says the percentage
    say(failure, () => (needsInstaller ? updateNowError() : ''));

    say(install, () => t(updateNowError() ? 'request_retry' : 'upd_now'));
    markBusy(install, updateNowBusy());
    say(check, () => t(isChecking ? 'working' : phase === 'available' ? 'update_get' : 'update_check_now'));
    markBusy(check, isChecking);
    check.classList.toggle('primary', phase === 'available');
    restart.hidden = hint.hidden = !isReady;
    install.hidden = download.hidden = !needsInstaller;
    check.hidden = !supported || isReady || needsInstaller;
    if (hadFocus && !actions.querySelector(':focus:not([hidden])'))
      actions.querySelector<HTMLElement>('button:not([hidden])')?.focus();
  }
  return { node: h('section', title, sentence, progress.node, actions, failure, refusal, hint), show };
}

function automaticPart() {
  const { row, slot } = settingRow(
    () => t('update_auto'),
    () => t('update_auto_hint'),
  );
  const choice = onOff({
    name: 'update_auto',
    async write(isOn) {
      const state = await qv2.updateSetAuto(isOn);
      takeUpdateState(state);
      return state.auto;
    },
  });
  slot.append(choice.toggle);
  row.hidden = true;
  return {
    node: row,
    show({ supported, auto }: UpdateStatus) {
      row.hidden = !supported;
      choice.show(auto);
    },
  };
}
