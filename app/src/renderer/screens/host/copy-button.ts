import { iconEl } from '../../look/icons.ts';
import { button } from '../../shared/element.ts';
import { fill } from '../../shared/h.ts';
import { t } from '../../words/lookup.ts';
import { copyText } from '../../shared/copy-text.ts';
import type { ScreenContext } from './context.ts';

const COPIED_MS = 2000;

interface Copying {
  look?: string;
  onCopied?(): void;
  /** Called when the clipboard has refused the text. */
  onFailed(made: HTMLButtonElement): void;
}

/** A "Copy" button that reads "Copied" for a moment after the clipboard has taken the text. */
export function copyButton(
  { later }: Pick<ScreenContext, 'later'>,
  text: string,
  { look = '', onCopied, onFailed }: Copying,
): HTMLButtonElement {
  let stopWaiting = () => {};
  const made = button(look, t('copy'), async () => {
    if (!(await copyText(text))) return onFailed(made);
    onCopied?.();
    fill(made, iconEl('check', 14), t('copied'));
    stopWaiting();
    stopWaiting = later(COPIED_MS, () => fill(made, t('copy')));
  });
  made.ariaLive = 'polite';
  return made;
}
