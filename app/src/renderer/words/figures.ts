import { lookupLanguage } from './lookup.ts';

export const formatNumber = (value: number) => value.toLocaleString(lookupLanguage());

/** Arabic writes "79 US$". The mark keeps the sign behind its letters, where the text runs the other way. */
export const formatMoney = (value: number, language: string, format: Intl.NumberFormatOptions) =>
  value.toLocaleString(language, { style: 'currency', ...format }).replace(/[A-Z]\$/, '$&\u200e');

/** Facts in one line; those that are missing are left out. */
export const joined = (...facts: (string | false | undefined)[]) => facts.filter(Boolean).join(' · ');

/** Between what was and what is, or who asks and who is asked. It points along the text. */
export const arrow = () => (document.dir === 'rtl' ? ' ← ' : ' → ');
