import { unansweredText } from '../../screens/host/index.ts';
import { t, type TimeClockWord } from './words.ts';

/** A failed request. Its status is 0 if no answer came. */
export class TimeClockError extends Error {
  readonly status: number;
  readonly code: string;
  /** The fields that the platform refused, by its own names. */
  readonly fields: string[];

  constructor(status: number, code: string, fields: string[] = []) {
    super(code || 'error');
    this.status = status;
    this.code = code || 'error';
    this.fields = fields;
  }
}

/** Reads the body of a refusal: `{detail: code}`, `{detail: {code}}`, or a list of invalid fields. */
export function errorFromAnswer(status: number, answer: unknown): TimeClockError {
  const { detail } = Object(answer) as { detail?: unknown };
  if (status === 422 && Array.isArray(detail)) {
    const names = detail.flatMap((item: unknown) => {
      const { loc } = Object(item) as { loc?: unknown[] };
      const texts = (Array.isArray(loc) ? loc : []).filter(
        (part) => typeof part === 'string' && part !== 'body',
      );
      return (texts.at(-1) as string | undefined) ?? [];
    });
    return new TimeClockError(status, 'validation_error', [...new Set(names)]);
  }
  const code = typeof detail === 'string' ? detail : Object(detail).code;
  return new TimeClockError(status, typeof code === 'string' && code ? code : `http_${status}`);
}

/** The sentences for failures. The first entry that matches is used. */
const sentences: [TimeClockWord, (code: string, status: number) => boolean][] = [
  ['errNetwork', (code, status) => code === 'network' || !status],
  ['errLocked', (code) => code === 'period_locked'],
  ['errAlreadyIn', (code) => code === 'already_in'],
  ['errNotIn', (code) => code === 'not_in'],
  ['errLink', (code) => code === 'link_invalid'],
  ['errOff', (code) => code === 'time_clock_disabled'],
  ['errFuture', (code) => code === 'time_in_future' || code === 'date_in_future'],
  ['errOverlap', (code) => /(^|_)overlap$|_overlaps$/.test(code)],
  ['errNotOver', (code) => code === 'period_not_over'],
  ['errOpen', (code) => code === 'open_entries'],
  ['errRate', (code, status) => code === 'rate_limited' || status === 429],
  ['errAuth', (_code, status) => status === 401],
  [
    'errInvalid',
    (code, status) =>
      code === 'validation_error' ||
      status === 422 ||
      /^(invalid|missing)_|_(invalid|required)$|_too_(long|short|large|small)$/.test(code) ||
      (status === 400 && !code.startsWith('http_')),
  ],
  ['errNotFound', (_code, status) => status === 404],
];

export function timeClockErrorText(failure: unknown): string {
  const { code = '', status = 0 } = Object(failure) as { code?: unknown; status?: unknown };
  const unanswered = unansweredText(failure);
  if (unanswered) return unanswered.text;
  const fitting = sentences.find(([, fits]) => fits(String(code), Number(status) || 0));
  return t(fitting?.[0] ?? 'errGeneric');
}
