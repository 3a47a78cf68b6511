// The words of this screen, and its sentences for failures.
import { friendlyError, readFailure } from '../../words/failure-sentences.ts';
import { t as windowWord } from '../../words/lookup.ts';
import { wordTable } from '../host/index.ts';
import { makingWords } from '../kits/making/index.ts';
import english from './words/en.json';

export const words = wordTable(english, (language) => import(`./words/${language}.json`), makingWords);
export const { t } = words;

export type AvatarWord = keyof typeof english;

const isWord = (key: string): key is AvatarWord => Object.hasOwn(english, key);

/** The text for a key that ends in one of the platform's codes; empty if there is none. */
export const word = (key: string) => (isWord(key) ? t(key) : '');

/** The code with which the platform refused, or "validation_error" if it sent a list of errors instead of a code. */
export function codeOf(failure: unknown): string {
  const { message } = readFailure(failure);
  return / -> (400|422)$/.test(message) ? 'validation_error' : message;
}

/** An error that is found before anything is sent. `fields` are the fields to mark. */
export class Issue extends Error {
  readonly fields: string[];

  constructor(code: string, fields: string[] = []) {
    super(code);
    this.fields = fields;
  }
}

const families = ['interactionCopy', 'avatarCopy', 'rivedoCopy'];

const TELLING = ['err_offline', 'err_timeout', 'err_signed_out', 'err_no_answer', 'err_check_first'] as const;

/** The sentence for a code. If there is none, the failure itself may name the reason, such as a missing network. */
export function errorWords(code: string, failure?: unknown): string {
  const known = /^\w+$/.test(code) ? families.map((family) => word(`a:${family}.${code}`)).find(Boolean) : '';
  if (known) return known;
  const general = failure === undefined ? '' : friendlyError(failure);
  const telling = TELLING.map((key) => windowWord(key));
  return telling.includes(general) ? general : t('a:avatarCopy.error');
}

export const failureWords = (failure: unknown) => errorWords(codeOf(failure), failure);
