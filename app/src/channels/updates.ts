/** The updates panel. Without a loader nothing is checked, staged, offered or remembered. */
import { currentNotes } from '../updates/release-notes.ts';
import { updateStatus } from '../updates/update-state.ts';
import { answer } from './registry.ts';

export function registerUpdateChannels() {
  answer('update:status', updateStatus);
  answer('update:check', updateStatus);
  answer('update:set-auto', updateStatus);
  answer('update:apply', () => ({ ok: false, reason: 'nothing_staged' }) as const);
  answer('update:now', () => ({ ok: false, reason: 'no_installer', detail: '' }) as const);
  answer('update:open-download', () => ({ ok: false }));
  answer('update:notes', currentNotes);
  answer('update:whats-new', () => null);
  answer('update:ack-whats-new', () => true);
}
