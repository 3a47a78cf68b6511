import { themeKey } from '../../shared/own-origin.ts';
import { chooseTheme, chosenTheme, themeChoices, type ThemeChoice } from '../look/theme-marks.ts';
import { button, el } from '../shared/element.ts';
import { localize } from '../shared/localized-nodes.ts';
import { t } from '../words/lookup.ts';
import { onThisSystem } from '../words/system-words.ts';

export const desktopTheme = {
  set(choice: ThemeChoice) {
    if (!themeChoices.includes(choice)) return;
    chooseTheme(choice);
    paintPicker();
  },
  current: chosenTheme,
  resolved: () => document.documentElement.dataset.theme as 'dark' | 'light',
};

/** Builds the picker for the theme. Call it only once, since the picker has a fixed id. */
export function themePicker(): HTMLElement {
  const picker = localize(el('div', 'segmented'), () => t('theme_label'), 'ariaLabel');
  picker.id = 'theme-picker';
  picker.role = 'group';
  for (const choice of themeChoices) {
    const name = () => t(choice === 'system' ? onThisSystem('theme_system') : `theme_${choice}`);
    picker.appendChild(button('', name, () => desktopTheme.set(choice))).dataset.themeChoice = choice;
  }
  paintPicker(picker);
  window.addEventListener('storage', (event) => {
    if (event.key === themeKey) paintPicker();
  });
  return picker;
}

function paintPicker(within: ParentNode = document) {
  for (const option of within.querySelectorAll<HTMLElement>('button[data-theme-choice]')) {
    option.ariaPressed = String(option.dataset.themeChoice === chosenTheme());
  }
}
