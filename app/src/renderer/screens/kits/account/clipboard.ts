import { qv2 } from '../../../shared/qv2.ts';
import { copyButton as hostCopyButton, type ScreenContext } from '../../host/index.ts';
import { t } from './words.ts';

/** False when the clipboard didn't take it. */
export const copyText = (text: string): Promise<boolean> => qv2.copyText(text).catch(() => false);

/** A toast says when nothing was copied. */
export const copyButton = (ctx: ScreenContext, text: string, look = ''): HTMLButtonElement =>
  hostCopyButton(ctx, text, { look, onFailed: () => ctx.toast(t('acc_copy_failed'), 'error') });
