// The languages in which pictures, slides and videos are made. Their order is the makers' own, not the window's.
import { lookupLanguage } from '../../../words/lookup.ts';
import { select } from './elements.ts';

export interface MadeLanguage {
  code: string;
  shown: string;
  /** What a model is told. */
  english: string;
}

export const madeLanguages: MadeLanguage[] = [
  { code: 'en', shown: 'English', english: 'English' },
  { code: 'zh', shown: '中文', english: 'Chinese' },
  { code: 'hi', shown: 'हिन्दी', english: 'Hindi' },
  { code: 'es', shown: 'Español', english: 'Spanish' },
  { code: 'fr', shown: 'Français', english: 'French' },
  { code: 'ar', shown: 'العربية', english: 'Arabic' },
  { code: 'pt-br', shown: 'Português (Brasil)', english: 'Brazilian Portuguese' },
  { code: 'ru', shown: 'Русский', english: 'Russian' },
  { code: 'ur', shown: 'اردو', english: 'Urdu' },
  { code: 'de', shown: 'Deutsch', english: 'German' },
  { code: 'ja', shown: '日本語', english: 'Japanese' },
  { code: 'fa', shown: 'فارسی', english: 'Persian' },
  { code: 'tr', shown: 'Türkçe', english: 'Turkish' },
  { code: 'ko', shown: '한국어', english: 'Korean' },
  { code: 'it', shown: 'Italiano', english: 'Italian' },
  { code: 'nl', shown: 'Nederlands', english: 'Dutch' },
  { code: 'pl', shown: 'Polski', english: 'Polish' },
  { code: 'he', shown: 'עברית', english: 'Hebrew' },
];

/** English for whatever is no code of the list. */
export const languageOf = (code: string): MadeLanguage =>
  madeLanguages.find((one) => one.code === code.toLowerCase()) ?? madeLanguages[0]!;

/** In which a new brief begins. */
export const windowLanguage = () => languageOf(lookupLanguage()).code;

export const languageSelect = (value: string, onChange: (code: string) => unknown): HTMLSelectElement => {
  const made = select(
    madeLanguages.map(({ code, shown }) => ({ value: code, label: shown })),
    languageOf(value).code,
  );
  made.style.fieldSizing = 'content'; // else all of them are measured, each in its own script's font
  made.onchange = () => void onChange(made.value);
  return made;
};
