// Problems on this computer, and newer versions of the app.
import { asks, tells } from './row.ts';

export const requests = {
  crashList: asks<[], { entries: unknown[] }>().on('crash:list'),
  crashClear: asks<[], boolean>().on('crash:clear'),
  crashSend: asks<
    [note?: string],
    { ok: true; id: string; entries: number } | { ok: false; reason: string; detail?: string }
  >().on('crash:send'),
  reportError: asks<[payload: { message: string; stack?: string; source?: string }], boolean>().on(
    'crash:renderer-error',
  ),

  updateStatus: asks().on('update:status'),
  updateCheck: asks().on('update:check'),
  updateSetAuto: asks<[enabled: boolean]>().on('update:set-auto'),
  updateApply: asks<[], { ok: true } | { ok: false; reason: 'switching_active' | 'nothing_staged' }>().on(
    'update:apply',
  ),
  updateNow: asks<
    [],
    | { ok: true; dry_run?: true; installing?: true }
    | { ok: false; reason: 'switching_active' | 'no_installer' | 'install_failed'; detail?: string }
  >().on('update:now'),
  updateOpenDownload: asks<[], { ok: boolean }>().on('update:open-download'),
  whatsNew: asks<[], { version: string; notes: unknown } | null>().on('update:whats-new'),
  releaseNotes: asks<[], { version: string; notes: unknown; notes_by_language: unknown }>().on(
    'update:notes',
  ),
  ackWhatsNew: asks<[], boolean>().on('update:ack-whats-new'),
};

export const events = {
  onUpdateChanged: tells<[state: unknown]>().on('update:changed'),
};
