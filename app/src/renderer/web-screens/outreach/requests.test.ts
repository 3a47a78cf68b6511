import { expect, test } from 'vitest';
import { platformErrorText } from './requests.ts';

test.each([
  [{ detail: 'No such list' }, 'No such list'],
  [{ error: 'Too many' }, 'Too many'],
  [{ detail: [{ msg: 'a' }, { msg: '' }, { msg: 'b' }] }, 'a. b'],
  [{ detail: [{}] }, 'Sorry'],
  [{ detail: '   ' }, 'Sorry'],
  [{ detail: { code: 'x' } }, 'Sorry'],
  [null, 'Sorry'],
])('%o reads "%s"', (answer, text) => expect(platformErrorText(answer, 'Sorry')).toBe(text));
