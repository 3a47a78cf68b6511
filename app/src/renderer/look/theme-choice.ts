import { el } from '../shared/element.ts';
import { t } from '../words/lookup.ts';
import { chooseTheme, chosenTheme, themeChoices, themeKey, type ThemeChoice } from './theme-marks.ts';

export const desktopTheme = {
  set(choice: ThemeChoice) {
    if (!themeChoices.includes(choice)) return;
    chooseTheme(choice);
    paintPicker();
  },
  current: chosenTheme,
  resolved: () => document.documentElement.dataset.theme as 'dark' | 'light',
};

/** The theme's row in a section of the settings, after the row of the language. */
export function addThemeRow(section: HTMLElement) {
  if (section.querySelector('.theme-row')) return;
  const row = makeRow();
  const languageRow = section.querySelector('#lang-select')?.closest('.set-row');
  if (languageRow) languageRow.after(row);
  else section.append(row);
  paintPicker(row);
  window.addEventListener('storage', (event) => {
    if (event.key === themeKey) paintPicker();
  });
}

function makeRow() {
  const row = el('div', 'set-row theme-row');
  row.dataset.search = 'theme dark light mode colors';
  const text = el('div', 'set-text');
  const label = el('div', 'set-label', () => t('theme_label'));
  label.id = 'theme-label';
  text.append(
    label,
    el('div', 'set-desc', () => t('theme_desc')),
  );

  const group = el('div', 'set-control segmented');
  group.role = 'group';
  group.setAttribute('aria-labelledby', label.id);
  for (const choice of themeChoices) {
    const button = el('button', '', () => t(`theme_${choice}`));
    button.type = 'button';
    button.dataset.themeChoice = choice;
    button.onclick = () => desktopTheme.set(choice);
    group.append(button);
  }
  row.append(text, group);
  return row;
}

function paintPicker(within: ParentNode = document) {
  for (const button of within.querySelectorAll<HTMLElement>('button[data-theme-choice]')) {
    button.ariaPressed = String(button.dataset.themeChoice === chosenTheme());
  }
}
