import { $ } from '../../../shared/element.ts';
import { runChoice } from '../navigation/index.ts';

export const isSettingsOpen = () => !$('modal-settings').classList.contains('hidden');

export function closeSettings() {
  $('modal-settings').classList.add('hidden');
}

export function leaveTo(place: Parameters<typeof runChoice>[0]) {
  closeSettings();
  // delayed until closing the settings has returned the focus, so that the new place can return it there later
  queueMicrotask(() => void runChoice(place));
}
