// An update at the foot of the sidebar: a card, or a small button if the owner has closed the card, if the new version
// has failed to start, or if the sidebar is collapsed.
import type { UpdateStatus } from '../../../../shared/records/update.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { iconEl } from '../../../look/icons.ts';
import { $, button, el } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { nameControl } from '../../../shared/localized-nodes.ts';
import { storeChoice, storedChoice } from '../../../shared/stored-choices.ts';
import { isolate } from '../../../words/isolate.ts';
import { alertLine, markBusy, notesPart, progressPart, say } from './parts.ts';
import { isUnderWay, runUpdateNow, updateNowBusy, updateNowError } from './update-now.ts';
import { openUpdates } from './updates-panel.ts';
import { t } from './words.ts';

const HIDDEN_VERSION = 'qv.update.hidden';

let paint: ((state: UpdateStatus) => void) | undefined;

export function paintUpdateCard(state: UpdateStatus) {
  (paint ??= makeCard())(state);
}

const isOffered = ({ phase }: UpdateStatus) => ['ready', 'available', 'full_install'].includes(phase);

function hasCard(state: UpdateStatus) {
  const { phase, update, required } = state;
  if (required || !update || storedChoice(HIDDEN_VERSION) === update.version) return false;
  if (isOffered(state) || (phase === 'error' && update.download_url)) return true;
  // the card also shows the progress and the result of an update that was started in this window
  return (updateNowBusy() && phase !== 'blocked') || (phase === 'error' && updateNowError() !== '');
}

function makeCard() {
  let last: UpdateStatus;
  const title = el('h2');
  const notes = notesPart({ most: 2 });
  const progress = progressPart();
  const failure = alertLine();
  const update = button('primary tiny-btn', undefined, () => update.ariaBusy || runUpdateNow());
  const card = h(
    'section',
    { id: 'update-card', role: 'status', hidden: true },
    h(
      'header',
      title,
      iconButton('close', () => t('upd_card_hide'), hide),
    ),
    [notes.node, progress.node, failure],
    h(
      '.update-actions',
      update,
      button('tiny-btn', () => t('upd_card_notes'), openUpdates),
    ),
  );
  const label = el('span');
  const pill = h(
    'button.ghost',
    { id: 'btn-update', type: 'button', onclick: openUpdates },
    iconEl('refresh', 14),
    label,
  );
  $('plan-card').before(card, pill);

  function hide() {
    storeChoice(HIDDEN_VERSION, last.update?.version ?? null);
    show(last);
    pill.focus();
  }

  function show(state: UpdateStatus) {
    last = state;
    const { phase } = state;
    const version = isolate(state.update?.version ?? '');
    card.hidden = !hasCard(state);
    say(title, () => t(phase === 'ready' ? 'upd_card_ready' : 'upd_card_title', { version }));
    notes.show(state.update);
    progress.show(state, isUnderWay(state));
    say(failure, updateNowError);
    say(update, () => t(updateNowError() ? 'request_retry' : 'upd_card_update'));
    markBusy(update, isUnderWay(state));

    const waits = state.update && (isOffered(state) || phase === 'blocked');
    const name = () =>
      t(
        phase === 'blocked'
          ? 'updates_error'
          : phase === 'ready'
            ? 'update_pill_ready'
            : 'update_pill_available',
      );
    say(label, name);
    // not hidden while there is a card: the style sheet shows only one of them, in a collapsed sidebar the button
    nameControl(pill, name).hidden = !waits || state.required;
  }
  return show;
}
