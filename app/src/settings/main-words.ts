/**
 * The texts that the main process itself shows: in the tray, in desktop notifications and in the system's dialogs.
 * Pages have their own word tables.
 */
import { fileURLToPath } from 'node:url';
import { readJson } from '../foundation/json-file.ts';
import { appLanguage } from '../shared/languages.ts';
import windowEnglish from '../renderer/words/window/en.json';
import windowHebrew from '../renderer/words/window/he.json';
import english from './words/en.json';
import hebrew from './words/he.json';
import { loadConfig } from './settings-record.ts';
import type { WindowWord } from './window-words.ts';

/**
 * A key of the main process's texts. `perm_kind_…` may end in any text, since the platform may ask for a kind of action
 * that this version of the app doesn't know.
 */
type MainWord = keyof typeof english | WindowWord | `perm_kind_${string}`;
type Words = Partial<Record<string, string>>;

const written = new Map<string, Words>([
  ['en', { ...windowEnglish, ...english }],
  ['he', { ...windowHebrew, ...hebrew }],
]);
const besideThisModule = fileURLToPath(new URL('i18n-main.generated.json', import.meta.url));
let generated = new Map<string, Words>();
let systemLocale = () => '';

/** English and Hebrew are built in. Other languages are in a file of the build; without it, English is shown. */
export function openMainWords(locale: () => string, generatedFile = besideThisModule) {
  systemLocale = locale;
  generated = new Map(Object.entries(Object(readJson(generatedFile)) as Record<string, Words>));
}

/** The app's language. Not cached, so a change of language shows at once. */
export function currentLang(): string {
  return appLanguage(String(loadConfig().ui_language || systemLocale()));
}

export function tm(key: MainWord, vars: Record<string, unknown> = {}): string {
  const lang = currentLang();
  const text = written.get(lang)?.[key] || generated.get(lang)?.[key] || written.get('en')?.[key] || key;
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) => String(vars[name] ?? placeholder));
}
