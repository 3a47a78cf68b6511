// This screen's words, and how a failure reads in them.
import { friendlyError, readFailure } from '../../words/failure-sentences.ts';
import { t as windowWord } from '../../words/lookup.ts';
import { wordTable } from '../host/index.ts';
import { makingWords } from '../kits/making/index.ts';
import english from './words/en.json';

export const words = wordTable(english, (language) => import(`./words/${language}.json`), makingWords);
export const { t } = words;

export type AvatarWord = keyof typeof english;

const isWord = (key: string): key is AvatarWord => Object.hasOwn(english, key);

/** For a key that ends in a code of the platform's: empty when there is no such word. */
export const word = (key: string) => (isWord(key) ? t(key) : '');

/** The platform refuses with a bare code. "validation_error" stands for an answer of many parts. */
export function codeOf(failure: unknown): string {
  const { message } = readFailure(failure);
  return / -> (400|422)$/.test(message) ? 'validation_error' : message;
}

/** Raised here, before anything is sent. `fields` are those to be marked. */
export class Issue extends Error {
  readonly fields: string[];

  constructor(code: string, fields: string[] = []) {
    super(code);
    this.fields = fields;
  }
}

const families = ['interactionCopy', 'avatarCopy', 'rivedoCopy'];

const TELLING = ['err_offline', 'err_timeout', 'err_signed_out', 'err_no_answer', 'err_check_first'] as const;

/** A code as a sentence. For one that has none, the failure itself may name the reason: no network, signed out. */
export function errorWords(code: string, failure?: unknown): string {
  const known = /^\w+$/.test(code) ? families.map((family) => word(`a:${family}.${code}`)).find(Boolean) : '';
  if (known) return known;
  const general = failure === undefined ? '' : friendlyError(failure);
  const telling = TELLING.map((key) => windowWord(key));
  return telling.includes(general) ? general : t('a:avatarCopy.error');
}

export const failureWords = (failure: unknown) => errorWords(codeOf(failure), failure);
