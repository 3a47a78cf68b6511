import { expect, test } from 'vitest';
import { newest, readsInOrder } from './late-answers.ts';

test('an answer counts only while no newer one is asked for, or none has been shown', () => {
  const [asked, read] = [newest(), readsInOrder()];
  const [firstAsked, lastAsked] = [asked(), asked()];
  expect([firstAsked(), lastAsked()]).toEqual([false, true]);

  const [first, second, third] = [read(), read(), read()];
  expect([first(), third({ shows: false }), second(), first(), third()]).toEqual([
    true,
    true,
    true,
    false,
    true,
  ]);
});
