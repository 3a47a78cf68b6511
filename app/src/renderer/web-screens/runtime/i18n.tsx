// Use `say('Delete {0} contacts?', [count])` for whole sentences, written out where they are shown; the Hebrew is in
// `words/he.json` of the same folder, under the English text, or in that of `kit/` if several folders say it.
// `t('common.retry')` is for words with a key, from `locales/`, and `localizeError` for English sentences from the
// platform.
import { createContext, useContext, useMemo, useState, type ReactNode } from 'react';
import { SCREEN_LANGUAGES, writingDirection } from '../../../shared/languages.ts';
import { loadSpeech, speechOf, type Speech } from './speech.ts';

const Spoken = createContext<{ speech: Speech; setLang(tag: string): void }>({
  speech: speechOf('en'),
  setLang: () => {},
});

/** Put this around every web screen. `windows` has the texts in the window's language. */
export function I18nProvider({ windows, children }: { windows: Speech; children: ReactNode }) {
  const [chosen, setChosen] = useState({ over: windows, speech: windows });
  const speech = chosen.over.lang === windows.lang ? chosen.speech : windows;
  const spoken = useMemo(() => {
    /** Changes the language of this screen only, until the window's language changes. Unknown tags are ignored. */
    async function setLang(tag: string) {
      const next = await loadSpeech(tag);
      if (next.lang !== 'en' || /^\s*en/i.test(tag)) setChosen({ over: windows, speech: next });
    }
    return { speech, setLang };
  }, [speech, windows]);
  return <Spoken value={spoken}>{children}</Spoken>;
}

/** The texts of a screen (`say`, `t`, `localizeError`), with its language and the direction of its text. */
export function useI18n() {
  const { speech, setLang } = useContext(Spoken);
  const dir = writingDirection(speech.lang);
  return { ...speech, setLang, dir, isRTL: dir === 'rtl', LANGUAGES: SCREEN_LANGUAGES };
}
