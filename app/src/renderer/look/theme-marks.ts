// The chosen theme, and the attributes on the root element that the style sheets use.
import { themeKey } from '../../shared/own-origin.ts';
import { storeChoice, storedChoice } from '../shared/stored-choices.ts';

export const themeChoices = ['dark', 'light', 'system'] as const;
export type ThemeChoice = (typeof themeChoices)[number];

export function chosenTheme(): ThemeChoice {
  const stored = storedChoice(themeKey);
  return themeChoices.find((choice) => choice === stored) ?? 'dark';
}

export function chooseTheme(choice: ThemeChoice) {
  storeChoice(themeKey, choice);
  applyTheme(choice);
}

export function applyTheme(choice = chosenTheme()) {
  const theme = choice === 'system' ? (prefersLight().matches ? 'light' : 'dark') : choice;
  Object.assign(document.documentElement.dataset, { theme, themeChoice: choice });
}

export const prefersLight = () => matchMedia('(prefers-color-scheme: light)');
