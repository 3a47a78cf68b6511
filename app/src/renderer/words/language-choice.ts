import { LANGUAGES, appLanguage, languageOf } from '../../shared/languages.ts';
import { $ } from '../shared/element.ts';
import { qv2 } from '../shared/qv2.ts';
import { storeChoice, storedChoice } from '../shared/stored-choices.ts';
import { mayChangeLanguage } from '../shared/unsaved-work.ts';
import { applyI18n, refreshLocalizedNodes } from './bound-texts.ts';
import { loadLateWords } from './late-words.ts';
import { loadWords, setLang } from './lookup.ts';

const storageKey = 'qve2_desktop_lang';
const pickers = ['lang-select', 'lang-select-connect'];

let chosen: string | undefined;

/** The app's language: the owner's choice, else the system's language if the app supports it. */
export function detectLang(): string {
  return (chosen ??= storedChoice(storageKey) || systemLanguage(navigator.language));
}

/** The language that the owner has chosen; empty if none was chosen yet. */
export const chosenLang = () => storedChoice(storageKey) ?? '';

export function systemLanguage(tag: string | undefined): string {
  const code = appLanguage(tag ?? '');
  return languageOf(code) ? code : 'en';
}

/** Changes the app's language. Only the app's own texts are rewritten: forms and streamed replies stay as they are. */
async function changeLang(code: string) {
  chosen = code;
  storeChoice(storageKey, code);
  await Promise.all([loadWords(code), loadLateWords(code)]);
  if (chosen !== code) return;
  setLang(code);
  applyI18n();
  refreshLocalizedNodes();
  showChosen();
  qv2.setLanguage(code).catch((failure) => console.error('The app did not take the language', failure));
  window.dispatchEvent(new Event('desktop-language-change'));
}

/**
 * Makes a page outside the main window, such as the launcher, use the main window's language, now and after each
 * change.
 */
export function followLanguage(onChange?: () => void): Promise<void> {
  async function speak() {
    chosen = undefined;
    const code = detectLang();
    await loadWords(code);
    if (chosen !== code) return;
    setLang(code);
    refreshLocalizedNodes();
  }
  window.addEventListener('storage', ({ key }) => {
    if (key === storageKey) void speak().then(onChange);
  });
  return speak();
}

/** Fills the language pickers of the sign-in page and of the settings. May be called again. */
export function initLangPickers() {
  for (const id of pickers) {
    const picker = $<HTMLSelectElement>(id);
    picker.replaceChildren(...LANGUAGES.map(({ code, name }) => new Option(name, code)));
    picker.onchange = async () => ((await mayChangeLanguage()) ? changeLang(picker.value) : showChosen());
  }
  showChosen();
}

function showChosen() {
  for (const id of pickers) $<HTMLSelectElement>(id).value = detectLang();
}
