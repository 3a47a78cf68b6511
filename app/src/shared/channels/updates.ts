// Problems on this computer, the app's end, and newer versions of it.
import type { CrashEntry, CrashReportOutcome, UnansweredWrite, WindowError } from '../records/problem.ts';
import type { CurrentNotes, UpdateStatus, VersionNotes } from '../records/update.ts';
import { asks, tells } from './row.ts';

export const requests = {
  crashList: asks<[], { entries: CrashEntry[] }>().on('crash:list'),
  crashClear: asks<[], boolean>().on('crash:clear'),
  crashSend: asks<[note?: string], CrashReportOutcome>().on('crash:send'),
  reportError: asks<[payload: WindowError], boolean>().on('crash:renderer-error'),

  hasTray: asks<[], boolean>().on('app:has-tray'),
  quit: asks<[], void>().on('app:quit'),
  /** Whether an editor of the window holds what is stored nowhere else. */
  noteUnsavedWork: asks<[holds: boolean], void>().on('app:unsaved-work'),
  /** To `onEnding`: "heard" at once, then what the owner has decided. */
  answerEnding: asks<[answer: 'heard' | 'end' | 'stay'], void>().on('app:answer-ending'),

  /** To `onUnanswered`: "heard" at once, then what the owner has decided. */
  answerRepetition: asks<[answer: 'heard' | 'again' | 'check'], void>().on('platform:repeat'),
  /** The owner sees by now that it was done: the next one like it needs no question. */
  settleWrite: asks<[path: string], void>().on('platform:settle'),

  updateStatus: asks<[], UpdateStatus>().on('update:status'),
  updateCheck: asks<[], UpdateStatus>().on('update:check'),
  updateSetAuto: asks<[enabled: boolean], UpdateStatus>().on('update:set-auto'),
  updateApply: asks<
    [],
    { ok: true } | { ok: false; reason: 'switching_active' | 'nothing_staged' | 'no_room' }
  >().on('update:apply'),
  updateNow: asks<
    [],
    | { ok: true; dry_run?: true; installing?: true }
    | {
        ok: false;
        reason: 'switching_active' | 'no_room' | 'no_installer' | 'install_failed';
        detail?: string;
      }
  >().on('update:now'),
  updateOpenDownload: asks<[], { ok: boolean }>().on('update:open-download'),
  whatsNew: asks<[], VersionNotes | null>().on('update:whats-new'),
  releaseNotes: asks<[], CurrentNotes>().on('update:notes'),
  ackWhatsNew: asks<[], boolean>().on('update:ack-whats-new'),
};

export const events = {
  onUpdateChanged: tells<[state: UpdateStatus]>().on('update:changed'),
  /** The app is to end. Drafts are saved, and the owner is asked if there is time for it. */
  onEnding: tells<[how: { asks: boolean }]>().on('app:ending'),
  /** The owner is about to repeat what may have been done: no answer came the last time. */
  onUnanswered: tells<[write: UnansweredWrite]>().on('platform:unanswered'),
  /** Nobody knows whether a change was done, or it was refused since its record has changed: what shows it reads again. */
  onOutdated: tells<[]>().on('platform:outdated', { removable: true }),
  /** It answers again, after nothing got through for a while. */
  onBack: tells<[]>().on('platform:back', { removable: true }),
};
