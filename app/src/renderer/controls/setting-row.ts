import { el, type Words } from '../shared/element.ts';

export interface SettingRow {
  row: HTMLElement;
  /** Holds the label and the description; add status lines after them. */
  text: HTMLElement;
  description: HTMLElement;
  /** A fieldset with the control. Disabling the fieldset disables everything in it. */
  slot: HTMLFieldSetElement;
}

/** A row with a setting's name, description and control. `chip` says where the setting applies. */
export function settingRow(label: Words, about?: Words, chip?: Words): SettingRow {
  const name = el('p', 'set-label');
  name.append(el('span', '', label));
  if (chip) name.append(el('span', 'set-chip', chip));
  const description = el('p', 'set-desc', about);
  const text = el('div', 'set-text');
  text.append(name, description);
  const slot = el('fieldset', 'set-control');
  slot.role = 'none';
  const row = el('div', 'set-row');
  row.append(text, slot);
  return { row, text, description, slot };
}
