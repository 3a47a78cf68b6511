import { secretPanel as panel, type ScreenContext } from '../../host/index.ts';
import { copyButton } from './clipboard.ts';

type Words = Omit<Parameters<typeof panel>[0], 'copyButton'>;

export const secretPanel = (ctx: ScreenContext, words: Words) =>
  panel({ ...words, copyButton: (secret) => copyButton(ctx, secret, 'primary') });
