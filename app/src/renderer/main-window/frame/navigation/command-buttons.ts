import { commandOf, type DestinationId } from '../../../commands.ts';

/**
 * Gives each button with `data-command` the label of its command. If the button or a `span` in it has an empty
 * `data-icon`, it gets the command's icon.
 */
export function markCommandButtons() {
  for (const button of document.querySelectorAll<HTMLElement>('[data-command]')) {
    const { label, icon } = commandOf(button.id as DestinationId);
    button.dataset.i18nTitle = label;
    for (const place of [button, ...button.querySelectorAll('span')])
      if (place.dataset.icon === '') place.dataset.icon = icon;
  }
}
