import { commandOf, type DestinationId } from '../../../commands.ts';

/** Gives the buttons that the page marks `data-command` the name of their command, and its icon to an empty mark. */
export function markCommandButtons() {
  for (const button of document.querySelectorAll<HTMLElement>('[data-command]')) {
    const { label, icon } = commandOf(button.id as DestinationId);
    button.dataset.i18nTitle = label;
    for (const place of [button, ...button.querySelectorAll('span')])
      if (place.dataset.icon === '') place.dataset.icon = icon;
  }
}
