/** Looks for newer versions of the app, installs them and tells what is new in them. */
import { messageOf } from '../shared/error-mark.ts';
import { shell } from '../shell/index.ts';
import { currentNotes } from '../updates/release-notes.ts';
import { check } from '../updates/update-check.ts';
import { setAuto, updateStatus } from '../updates/update-status.ts';
import { ackWhatsNew, whatsNew } from '../updates/whats-new.ts';
import { applyUpdate, updateNow } from '../windows/updating.ts';
import { answer } from './registry.ts';

export function registerUpdateChannels() {
  answer('update:status', updateStatus);
  answer('update:check', () => check({ manual: true }));
  answer('update:set-auto', setAuto);
  answer('update:apply', applyUpdate);
  answer('update:now', updateNow);
  answer('update:open-download', openDownload);
  answer('update:notes', currentNotes);
  answer('update:whats-new', whatsNew);
  answer('update:ack-whats-new', ackWhatsNew);
}

function openDownload() {
  const address = updateStatus().update?.download_url ?? '';
  if (!/^https:\/\//i.test(address)) return { ok: false };
  shell.desktop
    .openAddress(address)
    .catch((failure: unknown) => console.error('Opening the download:', messageOf(failure)));
  return { ok: true };
}
