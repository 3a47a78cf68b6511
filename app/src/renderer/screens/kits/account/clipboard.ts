import { qv2 } from '../../../shared/qv2.ts';
import { copyButton as hostCopyButton, type ScreenContext } from '../../host/index.ts';
import { t } from './words.ts';

/** Copies a text. Returns false when the clipboard has refused the text. */
export const copyText = (text: string): Promise<boolean> => qv2.copyText(text).catch(() => false);

/** A button that copies a text. If nothing was copied, a toast says so. */
export const copyButton = (ctx: ScreenContext, text: string, look = ''): HTMLButtonElement =>
  hostCopyButton(ctx, text, { look, onFailed: () => ctx.toast(t('acc_copy_failed'), 'error') });
