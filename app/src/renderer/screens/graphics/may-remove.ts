import type { Studio } from './studio.ts';
import { t } from './words.ts';

/** Images were paid for, and nothing brings them back. */
export const mayRemove = (ctx: Studio['ctx'], word: string) =>
  ctx.confirmDo(word, t('cr_gr_remove_paid'), word);
