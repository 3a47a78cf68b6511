import { copyButton as hostCopyButton, type ScreenContext } from '../../host/index.ts';
import { t } from './words.ts';

/** A button that copies a text. If nothing was copied, a toast says so. */
export const copyButton = (ctx: ScreenContext, text: string, look = ''): HTMLButtonElement =>
  hostCopyButton(ctx, text, { look, onFailed: () => ctx.toast(t('acc_copy_failed'), 'error') });
