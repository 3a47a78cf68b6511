// How the social screens write times and the platform's messages.
import { formatNumber } from '../../../words/figures.ts';
import { lookupLanguage } from '../../../words/lookup.ts';
import { errorText, readFailure } from '../../host/index.ts';

const isHebrew = (text: string) => /[\u05d0-\u05ea]/.test(text);

/** Some sentences come in English and Hebrew, "Too long / ארוך מדי". Returns the half for `language`. */
export function pickLanguage(text: string, language = lookupLanguage()): string {
  const halves = text.split(' / ');
  const fitting = halves.find((half) => isHebrew(half) === (language === 'he'));
  return halves.length > 1 ? (fitting ?? halves[0]!) : text;
}

/** What the platform found wrong with a post, in the window's language. */
export const problemText = ({ message, message_he }: { message?: string; message_he?: string }): string =>
  (lookupLanguage() === 'he' && message_he) || message || '';

/** A refusal in the platform's own words; any other failure as one of the window's sentences, or `fallback`. */
export function failureText(failure: unknown, fallback: string): string {
  const { status, sentence } = readFailure(failure);
  const isRefusal = status >= 400 && status < 500 && status !== 401;
  return isRefusal && sentence ? pickLanguage(sentence) : errorText(failure, fallback);
}

function minutesAndSeconds(seconds: unknown, minimumFractionDigits: number): string {
  if (typeof seconds !== 'number' || !Number.isFinite(seconds)) return '';
  const tenths = Math.round(Math.max(0, seconds) * 10);
  const style = { minimumIntegerDigits: 2, minimumFractionDigits };
  const rest = ((tenths % 600) / 10).toLocaleString(lookupLanguage(), style);
  return `${formatNumber(Math.floor(tenths / 600))}:${rest}`;
}

/** Minutes and seconds with one decimal: 65.25 is 1:05.3, and 1:05,3 in German. Empty for anything but a number. */
export const formatTime = (seconds: unknown): string => minutesAndSeconds(seconds, 1);

/** Like `formatTime`, but without a decimal for whole seconds: 5 is 0:05. */
export const formatSeconds = (seconds: unknown): string => minutesAndSeconds(seconds, 0);
