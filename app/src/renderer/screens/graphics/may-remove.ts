import type { Studio } from './studio.ts';
import { t } from './words.ts';

/** Asks before images are removed: they were paid for and can't be restored. */
export const mayRemove = (ctx: Studio['ctx'], word: string) =>
  ctx.confirmDo(word, t('cr_gr_remove_paid'), word);
