import { expect, test } from 'vitest';
import { planName } from './plan-name.ts';

test.each([
  ['', '', 'Free plan'],
  ['GROWTH-_annual', '', 'Growth Annual'],
  ['pro_monthly', 'Studio', 'Studio'],
])('the plan "%s" with the label "%s" reads %s', (plan, planLabel, name) => {
  expect(planName({ plan, planLabel })).toBe(name);
});
