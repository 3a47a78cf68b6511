import { lookupLanguage } from './lookup.ts';

export const formatNumber = (value: number) => value.toLocaleString(lookupLanguage());

/** Facts in one line; those that are missing are left out. */
export const joined = (...facts: (string | false | undefined)[]) => facts.filter(Boolean).join(' · ');
