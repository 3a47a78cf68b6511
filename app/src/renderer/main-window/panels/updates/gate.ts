// The dialog shown when the platform no longer supports this version. Only an update closes it.
import type { UpdateStatus } from '../../../../shared/records/update.ts';
import { makeDialog } from '../../../controls/dialogs.ts';
import { iconEl } from '../../../look/icons.ts';
import { button, el } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { isolate } from '../../../words/isolate.ts';
import { onOverlays, topOverlay } from '../../ground/layout/index.ts';
import { alertLine, downloadButton, markBusy, notesPart, progressPart, say } from './parts.ts';
import { failedBecause, isUnderWay, runUpdateNow, updateNowBusy, updateNowError } from './update-now.ts';
import { t } from './words.ts';

let gate: ReturnType<typeof makeGate> | undefined;

export function paintUpdateGate(state: UpdateStatus) {
  if (state.required) gate ??= makeGate();
  gate?.paint(state);
}

function makeGate() {
  const dialog = makeDialog({ title: () => t('upd_gate_title') }, 'update-gate');
  const sentence = el('p');
  const notes = notesPart({ most: 5, heading: 'h3' });
  const progress = progressPart();
  const [failure, refusal] = [alertLine(), alertLine()];
  const update = button('primary', undefined, () => update.ariaBusy || runUpdateNow());
  const site = downloadButton(
    () => t('upd_site'),
    (why) => say(refusal, why),
  );
  update.autofocus = true;
  dialog.id = 'update-gate';
  dialog.role = 'alertdialog';
  dialog.setAttribute('closedby', 'none');
  dialog.prepend(iconEl('refresh', 22));
  dialog.append(
    sentence,
    el('p', 'muted', () => t('upd_gate_keep')),
    notes.node,
    progress.node,
    failure,
    refusal,
  );
  dialog.append(h('.modal-actions', site, update));
  document.body.append(dialog);
  const setShut = keepOnTop(dialog);

  function paint(state: UpdateStatus) {
    const isBusy = isUnderWay(state) || state.phase === 'checking';
    const version = isolate(state.update?.version || state.min_supported || state.latest);
    say(sentence, () => t('upd_gate_body', { running: isolate(state.running_version), version }));
    notes.show(state.update);
    progress.show(state, isBusy);
    say(update, () => t(updateNowError() ? 'request_retry' : 'upd_now'));
    markBusy(update, isBusy);
    say(failure, () => updateNowError() || failureOf(state, isBusy));
    site.hidden = failure.hidden || !state.update?.download_url;
    if (updateNowBusy()) say(refusal, () => '');
    setShut(state.required);
  }
  return { paint };
}

/** The failure that the dialog shows. A failed check for updates isn't shown while the full installer is offered. */
function failureOf({ phase, error, update, install }: UpdateStatus, isBusy: boolean) {
  if (phase === 'error' && !isBusy && !update?.download_url) return failedBecause(error);
  return install?.phase === 'error' ? failedBecause(install.error) : '';
}

/** Returns a function: `true` shows the dialog and keeps it on top, `false` closes it. */
function keepOnTop(dialog: HTMLDialogElement) {
  let isShut = false;
  function raise() {
    if (!isShut || (dialog.open && topOverlay() === dialog)) return;
    dialog.close();
    dialog.showModal();
  }
  dialog.addEventListener('cancel', (event) => event.preventDefault());
  onOverlays(raise);
  return (shut: boolean) => {
    isShut = shut;
    if (shut) raise();
    else dialog.close();
  };
}
