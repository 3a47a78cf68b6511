import { $ } from '../../../shared/element.ts';
import { runChoice } from '../navigation/index.ts';

export const isSettingsOpen = () => !$('modal-settings').classList.contains('hidden');

export function closeSettings() {
  $('modal-settings').classList.add('hidden');
}

export function leaveTo(place: Parameters<typeof runChoice>[0]) {
  closeSettings();
  // once the window has given the focus back, so that it returns there again
  queueMicrotask(() => void runChoice(place));
}
