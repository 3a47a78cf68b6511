import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { fill, type ScreenContext } from '../../host/index.ts';
import { t } from './words.ts';

const COPIED_MS = 2000;

/** False when the clipboard didn't take it. */
export const copyText = (text: string): Promise<boolean> => qv2.copyText(text).catch(() => false);

/** Reads "Copied" for a moment once that is true; a toast says when it isn't. */
export function copyButton(
  ctx: ScreenContext,
  text: string,
  look = '',
  onCopied = () => {},
): HTMLButtonElement {
  let stopWaiting = () => {};
  const made = button(look, t('acc_copy'), async () => {
    if (!(await copyText(text))) return ctx.toast(t('acc_copy_failed'), 'error');
    onCopied();
    fill(made, iconEl('check', 14), t('copied'));
    stopWaiting();
    stopWaiting = ctx.later(COPIED_MS, () => fill(made, t('acc_copy')));
  });
  made.ariaLive = 'polite';
  return made;
}
