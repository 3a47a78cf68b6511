import { secretPanel as panel, type ScreenContext } from '../../host/index.ts';
import { copyButton } from './clipboard.ts';

type Words = Omit<Parameters<typeof panel>[1], 'copyButton'>;

export const secretPanel = (ctx: ScreenContext, words: Words) =>
  panel(ctx, { ...words, copyButton: (secret, onCopied) => copyButton(ctx, secret, 'primary', onCopied) });
