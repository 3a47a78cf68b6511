// Times, and what the platform says, as the social screens write them.
import { lookupLanguage } from '../../../words/lookup.ts';
import { errorText, readFailure } from '../../host/index.ts';

const isHebrew = (text: string) => /[\u05d0-\u05ea]/.test(text);

/** The platform sends some sentences in English and Hebrew at once: "Too long / ארוך מדי". */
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

function minutesAndSeconds(seconds: number, write: (rest: number) => string) {
  const tenths = Math.round(Math.max(0, seconds) * 10);
  return `${Math.floor(tenths / 600)}:${write((tenths % 600) / 10)}`;
}

/** 65.25 is 1:05.3. Empty for what is no number. */
export const formatTime = (seconds: unknown): string =>
  typeof seconds === 'number' && Number.isFinite(seconds)
    ? minutesAndSeconds(seconds, (rest) => rest.toFixed(1).padStart(4, '0'))
    : '';

/** The same without a decimal where there is none: 5 is 0:05. */
export const formatSeconds = (seconds: unknown): string => formatTime(seconds).replace(/\.0$/, '');
