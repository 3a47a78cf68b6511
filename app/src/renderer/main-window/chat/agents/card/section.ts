import { refusalOf } from '../../../../controls/refusal.ts';
import { el } from '../../../../shared/element.ts';
import { failureTitle } from '../../../../words/failure-sentences.ts';
import { t, type WordKey } from '../../../../words/lookup.ts';

export function section(titleKey: WordKey, ...content: HTMLElement[]): HTMLElement {
  const made = el('section', 'drawer-section');
  made.append(
    el('h3', '', () => t(titleKey)),
    ...content,
  );
  return made;
}

/** Call this when a change is sent, and call the returned function if the change is refused: it tells the owner. */
export function refusalOfChange() {
  const tell = refusalOf(() => t('agent_card'));
  return (failure: unknown) => tell(failure, () => failureTitle(t('change_not_saved'), failure));
}
