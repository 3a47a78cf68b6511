// Describes how an entry of the log ended, and who decided it. The log stores fixed English texts, which are translated
// here; an unknown text is shown as stored.
import type { ListedActivity } from '../../../../shared/records/activity.ts';
import { fileNames, openAnewText } from '../../../words/file-names.ts';
import { SYSTEM_CODE, friendlyError } from '../../../words/failure-sentences.ts';
import { isolate, inOwnDirection } from '../../../words/isolate.ts';
import { joined } from '../../../words/figures.ts';
import { isWordKey, t, tf, type WordKey } from '../../../words/lookup.ts';
import { countsText, failedText, resultText } from './restore-words.ts';

/** The log's texts, whole or as a pattern, with their translations. What the pattern captures replaces "{what}". */
type Wording = [stored: string | RegExp, WordKey][];

const THEN_WITHDRAWN = ', then withdrawn (run stopped)';

const ANSWERS: Wording = [
  ['allowed once', 'log_allowed_once'],
  [/^allowed \(work folder: (.*)\)$/s, 'log_allowed_folder'],
  [/^allowed \((?:rule: |remembered)/, 'log_allowed_always'],
  ['allowed (bypass for 1h)', 'log_allowed_bypass_hour'],
  [/^allowed \(bypass for ([\d.]+)h\)$/, 'log_allowed_bypass'],
  ['denied', 'log_declined'],
  [/^denied \(deny rule: /, 'log_declined_always'],
  ['expired', 'log_unanswered'],
  ['withdrawn (run stopped)', 'log_run_stopped'],
  ['signed out', 'log_signed_out'],
  ['app stopped', 'log_app_stopped'],
  ['undo', 'log_owner_undid'],
];

/** The reasons why an agent's control of a browser or of the whole computer has ended. */
const ENDS: Wording = [
  ['stopped_by_owner', 'log_cut_short'],
  ['expired', 'activity_status_expired'],
  [/^(?:signed_out|signing_in)$/, 'log_signed_out'],
  ['app_quit', 'log_app_stopped'],
];

const REASONS: Wording = [
  ['notifications never need approval', 'log_notices_free'],
  [/^part of (?:a command|AI work) that was already allowed$/, 'log_already_allowed'],
  [/^listing the (?:AI programs on this computer|tools of an MCP server)/, 'log_only_names'],
  [/^opens the sign-in window of an AI program/, 'log_own_sign_in'],
  [/^an? (?:allow|deny) rule matches(?: \(.*?\(\)\))?$/, 'log_rule'],
  [/^an? (?:allow|deny) rule matches \(.*?\((.+)\)\)$/s, 'log_rule_for'],
  [/^the desktop app's own data/, 'log_app_data'],
  [/^this computer is set to read-only for agents/, 'log_read_only'],
  [/^the owner's permissions can't be read/, 'log_policy_unreadable'],
  ['bypass mode is on', 'log_bypass'],
  ['inside a work folder', 'log_in_work_folder'],
  ['edits inside a work folder are accepted', 'log_edits_accepted'],
  ['a page served by this computer', 'log_own_page'],
  [/ is outside the work folders this computer allows /, 'log_outside'],
  [/^(?:a command runs only from|name a path) inside a work folder: /, 'log_outside'],
  [/ is in a read-only work folder$/, 'log_read_folder'],
  [/^this conversation works in its own copy of the folder/, 'log_own_copy'],
];

const ERRORS: Wording = [
  [/^the (?:desktop )?app stopped (?:before|while) /, 'log_app_stopped'],
  [/^the request expired before /, 'log_too_late'],
  [/^this desktop app build does not support /, 'log_unsupported'],
  ['stopped before it finished', 'log_cut_short'],
  ['the run that asked for this was stopped', 'log_run_stopped'],
  ['the owner declined the session', 'log_declined'],
  [/^the run that asked for this session was stopped /, 'log_run_stopped'],
  [/^outcome_unknown: /, 'log_outcome_unknown'],
  // these stored errors quote a program's technical output, so the owner gets a plain sentence instead
  [/^cannot read /, 'preview_file_unreadable'],
  [/^ffmpeg failed|\b0x[\da-f]{6,}/, 'log_program_failed'],
  [/\bERR_[A-Z]/, 'log_page_failed'],
];

/** Errors written for the agent. These errors say the same as the entry's `answer`, so the owner doesn't see them. */
const REPEATS_ANSWER =
  /^(the owner declined$|this computer's permission policy refused it: |the request expired while |the run that asked for this was stopped |the desktop app stopped before the owner answered)/;

const SESSION_REFUSED = "this computer's permission policy refused the session: ";

export function statusLine(entry: Partial<ListedActivity> & Pick<ListedActivity, 'status'>): string {
  const key = `activity_status_${entry.outcome_unknown ? 'unknown' : entry.status}`;
  const { counts, result, error = '' } = entry;
  const middle = result
    ? [resultText(result)]
    : counts
      ? [countsText(counts), failedText(error.split('; '), counts.failed_count)]
      : [
          ...decision(entry),
          errorText(error, entry.answer),
          openAnewText(entry.still_open, 'activity_still_open'),
          entry.not_undoable && tf('activity_not_undoable', { files: fileNames(entry.not_undoable) }),
        ];
  return joined(isWordKey(key) ? t(key) : entry.status, ...middle, entry.undone_at && t('activity_undone'));
}

function decision({ status, answer = '', decided_by = '' }: Partial<ListedActivity>): string[] {
  if (status === 'ended') return answer === 'ended' ? [] : [inWords(answer, ENDS)];
  if (answer === 'automatic') return [`${t('activity_decided_auto')}: ${inWords(decided_by, REASONS)}`];
  if (answer === 'policy') return [refusedBy(decided_by)];
  if (answer === 'owner') return [];
  if (!answer.endsWith(THEN_WITHDRAWN)) return [inWords(answer, [...ANSWERS, ...REASONS])];
  return [...decision({ answer: answer.slice(0, -THEN_WITHDRAWN.length), decided_by }), t('log_run_stopped')];
}

const refusedBy = (reason: string) => `${t('activity_decided_policy')}: ${inWords(reason, REASONS)}`;

function errorText(error: string, answer = ''): string {
  if (answer && REPEATS_ANSWER.test(error)) return '';
  if (error.startsWith(SESSION_REFUSED)) return refusedBy(error.slice(SESSION_REFUSED.length));
  return SYSTEM_CODE.test(error) ? friendlyError(error, 'err_file_unusable') : inWords(error, ERRORS);
}

function inWords(stored: string, wording: Wording): string {
  for (const [form, key] of wording) {
    const found = typeof form === 'string' ? form === stored && [] : form.exec(stored);
    if (found) return tf(key, { what: isolate(found[1] ?? '') });
  }
  return stored && inOwnDirection(stored);
}
