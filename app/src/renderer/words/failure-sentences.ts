import { MARK } from '../../shared/error-mark.ts';
import { CHECK_FIRST, DECIDED_BEFORE, NO_ANSWER, noAnswerIn, NOT_ARRIVED } from '../../shared/no-answer.ts';
import { POLICY_BROKEN } from '../../shared/records/permission.ts';
import { lookupLanguage, t, type WordKey } from './lookup.ts';

interface Failure {
  status: number;
  code: string;
  /** The message in lower case. */
  words: string;
}

/** Errors of files on this computer, by system code. Checked before `kinds`, whose words a file's path may contain. */
const fileFailures: [WordKey, string[]][] = [
  ['err_disk_full', ['ENOSPC', 'EDQUOT']],
  ['err_file_denied', ['EACCES', 'EPERM']],
  ['err_disk_read_only', ['EROFS']],
  ['err_file_busy', ['EBUSY', 'ETXTBSY']],
  ['err_not_found', ['ENOENT']],
  [
    'err_file_unusable',
    ['EISDIR', 'ENOTDIR', 'ENOTEMPTY', 'EEXIST', 'ELOOP', 'ENAMETOOLONG', 'EIO', 'EMFILE'],
  ],
];

/** The system code at the start of a file error, as in "EISDIR: illegal operation…". */
export const SYSTEM_CODE = /^(E[A-Z]{2,}): /;

/** The first match determines the sentence. */
const kinds: [WordKey, (failure: Failure) => boolean][] = [
  ['err_policy_broken', ({ code }) => code === POLICY_BROKEN],
  ['err_no_answer', ({ code }) => code === NO_ANSWER],
  ['err_not_arrived', ({ code }) => code === NOT_ARRIVED],
  ['err_check_first', ({ code }) => code === CHECK_FIRST],
  ['err_decided_before', ({ code }) => code === DECIDED_BEFORE],
  [
    'err_signed_out',
    ({ status, words }) =>
      status === 401 ||
      /not authenticated|not signed in|session expired|unauthori[sz]ed|not_connected/.test(words),
  ],
  [
    'err_credits',
    ({ status, words }) =>
      status === 402 || /insufficient credit|out of credit|not enough credit|quota exceeded/.test(words),
  ],
  [
    'err_forbidden',
    ({ status, words }) =>
      status === 403 || /forbidden|access required|not allowed|permission denied/.test(words),
  ],
  ['err_not_found', ({ status, words }) => status === 404 || /not found|no such/.test(words)],
  ['err_conflict', ({ status }) => status === 409],
  ['err_too_large', ({ status, words }) => status === 413 || /too[ _]large/.test(words)],
  ['err_busy', ({ status, words }) => status === 429 || /rate limit|too many requests/.test(words)],
  ['err_server', ({ status }) => status >= 500],
  [
    'err_timeout',
    ({ code, words }) =>
      /timed? ?out|did not answer in time|aborted/.test(words) ||
      /^(ETIMEDOUT|ABORT_ERR|UND_ERR_(ABORTED|(CONNECT|HEADERS|BODY)_TIMEOUT))$/.test(code),
  ],
  [
    'err_offline',
    ({ code, words }) =>
      /fetch failed|failed to fetch|network|econnrefused|enotfound|econnreset|eai_again|getaddrinfo|offline|socket hang up/.test(
        words,
      ) || /^(ECONN\w+|ENOTFOUND|EAI_AGAIN|ENETUNREACH|UND_ERR_SOCKET)$/.test(code),
  ],
  ['err_restart', ({ words }) => words.includes('no handler registered')],
  ['err_invalid', ({ status }) => status === 400 || status === 422],
];

/** Turns any failure into one sentence for the owner, in the app's language and without technical terms. */
export function friendlyError(err: unknown, fallbackKey: WordKey = 'err_generic'): string {
  const { status, code, message, sentence } = readFailure(err);

  // a connection that a firewall refuses fails with the same codes as a file without permission
  const fileCode = status || message.includes('fetch failed') ? '' : (SYSTEM_CODE.exec(message)?.[1] ?? code);
  const ofFile = fileFailures.find(([, codes]) => codes.includes(fileCode));
  if (ofFile) return t(ofFile[0]);

  const words = message.toLowerCase();
  const kind = kinds.find(([, fits]) => fits({ status, code, words }));
  if (kind) return t(kind[0]);
  return sentence || t(fallbackKey);
}

/** What has failed, and why. Only the reason if the platform didn't answer, since the change may have succeeded. */
export function failedBecause(claim: string, failure: unknown): string {
  return unansweredText(failure)?.text ?? `${claim} ${friendlyError(failure)}`;
}

/**
 * The title of an error message: `claim`, which says what has failed, or a neutral title if the change may have
 * succeeded.
 */
export const failureTitle = (claim: string, failure: unknown) =>
  [NO_ANSWER, CHECK_FIRST].includes(readFailure(failure).code) ? t('repeat_title') : claim;

/** For a change that got no answer: its code and text, which leave open whether the change was done. Else undefined. */
export function unansweredText(failure: unknown): { code: string; text: string } | undefined {
  const code = noAnswerIn(readFailure(failure));
  return code && { code, text: friendlyError(failure) };
}

/** The facts of an error. `status` is 0 if no server answered. `sentence` is the message if the owner can read it. */
export function readFailure(err: unknown) {
  const { message: given, status: givenStatus, code: givenCode } = Object(err) as Record<string, unknown>;
  let message = String(given ?? err ?? '')
    .trim()
    .replace(/^Error invoking remote method '[^']*':\s*/i, '')
    .replace(/^([A-Z]\w*)?Error:\s*/, '');
  let status = Number(givenStatus) || 0;
  let code = String(givenCode ?? '');

  const mark = MARK.exec(` ${message}`); // the space lets the pattern match if there is nothing before the mark
  if (mark) {
    status = Number(mark[1]) || status;
    code = mark[2] || code;
    message = message.replace(MARK, '').trim();
  }
  status ||= Number(/->\s*(\d{3})(?![a-z\d])/i.exec(message)?.[1] ?? 0);
  return { status, code, message, sentence: isPlain(message) && isReadable(message) ? message : '' };
}

function isPlain(message: string) {
  return (
    message.length > 0 &&
    message.length <= 180 &&
    !SYSTEM_CODE.test(message) &&
    !/[{}<>[\]_]|->|\/api\/|Error\b|\b(undefined|null)\b|\bat \S+ \(/.test(message) &&
    !/^[\w.:/-]+$/.test(message)
  );
}

/** Whether the owner can read the message. Text that isn't plain ASCII was written for them, in their own language. */
function isReadable(message: string) {
  return lookupLanguage() === 'en' || /[^\x00-\x7f]/.test(message);
}
