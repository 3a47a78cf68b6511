import { themePicker } from '../../../../controls/theme-choice.ts';
import { $ } from '../../../../shared/element.ts';
import { localize } from '../../../../words/bound-texts.ts';
import { t } from '../../../../words/lookup.ts';
import { onThisSystem } from '../../../../words/system-words.ts';
import { textSizeControl } from '../../navigation/index.ts';
import { row, type Row } from '../row.ts';

/** The rows of "Appearance". The language picker comes from the page's HTML and is moved into its row. */
export function appearanceRows(): Row[] {
  return [
    row({
      label: 'language_label',
      about: 'set_language_desc',
      fill: ({ slot }) => slot.append(localize($('lang-select'), () => t('language_label'), 'ariaLabel')),
    }),
    row({
      label: 'theme_label',
      about: onThisSystem('theme_desc'),
      search: ['theme_search'],
      fill: ({ slot }) => slot.append(themePicker()),
    }),
    row({
      label: 'text_size',
      about: 'set_text_size_desc',
      search: ['kb_zoom_in', 'kb_zoom_out'],
      fill({ slot }) {
        slot.id = 'settings-text-size';
        slot.append(textSizeControl());
      },
    }),
  ];
}
