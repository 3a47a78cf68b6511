// `say('Delete {0} contacts?', [count])` is a whole sentence, written out where it is shown; its Hebrew stands in
// `words/he.json` of the folder under the English text. `t('common.retry')` is for words with a key, from `locales/`.
// `localizeError` is for a sentence that the platform sent in English.
import { createContext, useContext, useMemo, useState, type ReactNode } from 'react';
import { SCREEN_LANGUAGES, writingDirection } from '../../../shared/languages.ts';
import { loadSpeech, speechOf, type Speech } from './speech.ts';

const Spoken = createContext<{ speech: Speech; setLang(tag: string): void }>({
  speech: speechOf('en'),
  setLang: () => {},
});

/** The host draws it around every screen, in the window's language. */
export function I18nProvider({ windows, children }: { windows: Speech; children: ReactNode }) {
  const [chosen, setChosen] = useState({ over: windows, speech: windows });
  const speech = chosen.over.lang === windows.lang ? chosen.speech : windows;
  const spoken = useMemo(() => {
    /** For this screen alone, until the window's own language changes. A tag that names no language changes nothing. */
    async function setLang(tag: string) {
      const next = await loadSpeech(tag);
      if (next.lang !== 'en' || /^\s*en/i.test(tag)) setChosen({ over: windows, speech: next });
    }
    return { speech, setLang };
  }, [speech, windows]);
  return <Spoken value={spoken}>{children}</Spoken>;
}

/** How a screen speaks: `say`, `t` and `localizeError`, and what it needs for `Intl` and for the direction of its text. */
export function useI18n() {
  const { speech, setLang } = useContext(Spoken);
  const dir = writingDirection(speech.lang);
  return { ...speech, setLang, dir, isRTL: dir === 'rtl', LANGUAGES: SCREEN_LANGUAGES };
}
