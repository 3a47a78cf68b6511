import type { Journey } from './journey.ts';

/** Makes the platform carry out the next request to this route, but lose the answer. */
export const lose = ({ platform }: Pick<Journey, 'platform'>, route: string) =>
  platform.answer(route, { lost: true, times: 1 });

/** The dialog that asks before the app repeats a change that may already have been made. */
export const repeatQuestion = ({ page }: Pick<Journey, 'page'>) =>
  page.getByRole('dialog', { name: 'This may already be done' });
