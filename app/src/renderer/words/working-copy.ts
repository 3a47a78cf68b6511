import { t, tf } from './lookup.ts';

/** Says how many files of a conversation's own copy aren't in its folder yet. */
export const readyText = (n: number) =>
  n === 1 ? t('work_copy_ready_one') : tf('work_copy_ready', { n });
