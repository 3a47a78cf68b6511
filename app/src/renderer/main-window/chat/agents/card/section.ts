import { alertDialog } from '../../../../controls/dialogs.ts';
import { el } from '../../../../shared/element.ts';
import { failureTitle, friendlyError } from '../../../../words/failure-sentences.ts';
import { t, type WordKey } from '../../../../words/lookup.ts';

export function section(titleKey: WordKey, ...content: HTMLElement[]): HTMLElement {
  const made = el('section', 'drawer-section');
  made.append(
    el('h3', '', () => t(titleKey)),
    ...content,
  );
  return made;
}

export function alertRefusal(failure: unknown) {
  return alertDialog({
    title: () => failureTitle(t('change_not_saved'), failure),
    body: () => friendlyError(failure),
  });
}
