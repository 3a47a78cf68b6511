import type { Studio } from './studio.ts';
import { T } from './words.ts';

/** Images were paid for, and nothing brings them back. */
export const mayRemove = (ctx: Studio['ctx'], word: string) =>
  ctx.confirmDo(word, T('cr_gr_remove_paid'), word);
