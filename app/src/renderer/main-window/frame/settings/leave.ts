import { $ } from '../../../shared/element.ts';
import { runChoice } from '../navigation/index.ts';

export const isSettingsOpen = () => !$('modal-settings').classList.contains('hidden');

export function closeSettings() {
  $('modal-settings').classList.add('hidden');
}

export function leaveTo(place: Parameters<typeof runChoice>[0]) {
  closeSettings();
  // delayed until closing the settings has returned the focus, because the new place remembers where the focus was
  queueMicrotask(() => void runChoice(place));
}
