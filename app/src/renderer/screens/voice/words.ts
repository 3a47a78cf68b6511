import { detailText, errorText, refusalOf, screenWords } from '../kits/making/index.ts';
import english from './words/en.json';

export const { words, T, W } = screenWords(english, (language) => import(`./words/${language}.json`));

type CodeOf<Key> = Key extends `w:voiceStudio.error.${infer Code}` ? Code : never;
type ErrorCode = CodeOf<keyof typeof english>;

const isKnown = (code: string): code is ErrorCode => Object.hasOwn(english, `w:voiceStudio.error.${code}`);

/** What went wrong, by the platform's code or by one of our own. */
export const problem = (code: string) => W(`voiceStudio.error.${isKnown(code) ? code : 'default'}`);

export function failureWords(failure: unknown): string {
  const { status, code } = refusalOf(failure);
  if (status === 401) return problem('signin');
  if (isKnown(code)) return problem(code);
  return detailText(failure) || errorText(failure);
}
