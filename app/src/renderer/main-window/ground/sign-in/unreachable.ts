import { $, el } from '../../../shared/element.ts';
import { t } from '../../../words/lookup.ts';
import { show } from '../views.ts';

const retryAfter = 10_000;

let note: HTMLElement | undefined;
let timer: number | undefined;

/** Says in the loading view that the platform can't be reached. `retry` runs after a while, or at once on request. */
export function showUnreachable(retry: () => void) {
  note ??= makeNote(retry);
  note.classList.remove('hidden');
  show('view-loading');
  clearTimeout(timer);
  timer = window.setTimeout(retry, retryAfter);
}

export function hideUnreachable() {
  clearTimeout(timer);
  note?.classList.add('hidden');
}

function makeNote(retry: () => void) {
  const box = el('div', 'unreachable-box');
  box.id = 'unreachable-box';
  box.role = 'status';
  const button = el('button', '', () => t('request_retry'));
  button.type = 'button';
  button.onclick = retry;
  box.append(
    el('p', '', () => t('err_offline')),
    el('p', 'muted', () => t('unreachable_retrying')),
    button,
  );
  $('view-loading').append(box);
  return box;
}
