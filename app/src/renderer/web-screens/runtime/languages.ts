// The interface languages as the web screens offer them, in the order of their pickers.
import { RTL_LANGS } from '../../../shared/languages.ts';

export interface Language {
  code: string;
  /** The language's own name. */
  label: string;
  dir: 'ltr' | 'rtl';
  /** What a picker's search also finds it by. */
  search: string;
}

export const directionOf = (code: string) => (RTL_LANGS.has(code) ? 'rtl' : 'ltr');

const language = (code: string, label: string, search: string): Language => ({
  code,
  label,
  dir: directionOf(code),
  search,
});

export const LANGUAGES: Language[] = [
  language('en', 'English', 'english אנגלית'),
  language('zh', '中文', 'chinese mandarin סינית'),
  language('hi', 'हिन्दी', 'hindi הינדי'),
  language('es', 'Español', 'spanish español ספרדית'),
  language('fr', 'Français', 'french france צרפתית'),
  language('ar', 'العربية', 'arabic ערבית'),
  language('pt-br', 'Português (Brasil)', 'portuguese brazil brasil פורטוגזית'),
  language('ru', 'Русский', 'russian רוסית'),
  language('ur', 'اردو', 'urdu אורדו'),
  language('de', 'Deutsch', 'german גרמנית'),
  language('ja', '日本語', 'japanese יפנית'),
  language('fa', 'فارسی', 'persian farsi פרסית'),
  language('tr', 'Türkçe', 'turkish טורקית'),
  language('ko', '한국어', 'korean קוריאנית'),
  language('it', 'Italiano', 'italian איטלקית'),
  language('nl', 'Nederlands', 'dutch holland netherlands הולנדית'),
  language('pl', 'Polski', 'polish פולנית'),
  language('he', 'עברית', 'hebrew ivrit עברית'),
];
