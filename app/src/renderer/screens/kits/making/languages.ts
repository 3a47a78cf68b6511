// The languages in which pictures, slides and videos are made.
import { SCREEN_LANGUAGES } from '../../../../shared/languages.ts';
import { lookupLanguage } from '../../../words/lookup.ts';
import { select } from './elements.ts';

/** The language with this code. English for an unknown code. */
export const languageOf = (code: string) =>
  SCREEN_LANGUAGES.find((one) => one.code === code.toLowerCase()) ?? SCREEN_LANGUAGES[0]!;

/** The window's language, which is preselected for each new picture or slideshow. */
export const windowLanguage = () => languageOf(lookupLanguage()).code;

export const languageSelect = (value: string, onChange: (code: string) => unknown): HTMLSelectElement => {
  const made = select(
    SCREEN_LANGUAGES.map(({ code, label }) => ({ value: code, label })),
    languageOf(value).code,
  );
  made.style.fieldSizing = 'content'; // else the browser measures all options, each in its own script's font
  made.onchange = () => void onChange(made.value);
  return made;
};
