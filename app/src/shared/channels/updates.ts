// The messages about problems on this computer, quitting the app, and newer versions of the app.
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
  /** Tells whether the window has unsaved work. */
  noteUnsavedWork: asks<[holds: boolean], void>().on('app:unsaved-work'),
  /** Answers the event `onEnding`: with "heard" at once, then with the owner's decision. */
  answerEnding: asks<[answer: 'heard' | 'end' | 'stay'], void>().on('app:answer-ending'),

  /** Answers the event `onUnanswered`: with "heard" at once, then with the owner's decision. */
  answerRepetition: asks<[answer: 'heard' | 'again' | 'check'], void>().on('platform:repeat'),
  /** Tells that an unanswered change sent to `path` was done. The same change can then be sent without a question. */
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
        /**
         * "stays": the app didn't end, because the owner wants to keep unsaved work that was begun during the download.
         */
        reason: 'switching_active' | 'stays' | 'no_room' | 'no_installer' | 'install_failed';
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
  /** The app is about to quit. The page saves drafts and, if `asks` is true, asks the owner about unsaved work. */
  onEnding: tells<[how: { asks: boolean }]>().on('app:ending'),
  /** The owner repeats a change that got no answer and may have been done. The page asks whether to send it again. */
  onUnanswered: tells<[write: UnansweredWrite]>().on('platform:unanswered'),
  /** Views may show outdated records, for example after a change that got no answer, and have to read them again. */
  onOutdated: tells<[]>().on('platform:outdated', { removable: true }),
  /** The platform answers again after an interruption. */
  onBack: tells<[]>().on('platform:back', { removable: true }),
};
