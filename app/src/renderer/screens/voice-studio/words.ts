import { wordTable } from '../host/index.ts';
import { detailText, errorText, makingWords, refusalOf } from '../kits/making/index.ts';
import english from './words/en.json';

export const words = wordTable(english, (language) => import(`./words/${language}.json`), makingWords);
export const { t } = words;

type CodeOf<Key> = Key extends `w:voiceStudio.error.${infer Code}` ? Code : never;
type ErrorCode = CodeOf<keyof typeof english>;

const isKnown = (code: string): code is ErrorCode => Object.hasOwn(english, `w:voiceStudio.error.${code}`);

/** The sentence for an error code, which may be the platform's or our own. */
export const problem = (code: string) => t(`w:voiceStudio.error.${isKnown(code) ? code : 'default'}`);

export function failureWords(failure: unknown): string {
  const { status, code } = refusalOf(failure);
  if (status === 401) return problem('signin');
  if (isKnown(code)) return problem(code);
  return detailText(failure) || errorText(failure);
}
