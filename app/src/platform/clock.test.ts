import { expect, onTestFinished, test, vi } from 'vitest';
import { noteTimeOf, onThisClock, platformNow } from './clock.ts';

const hour = 3_600_000;
const answer = (time: number, headers = {}) =>
  new Response(null, { headers: { date: new Date(time).toUTCString(), ...headers } });
const near = (time: number) => expect.closeTo(time, -3.4); // within 1.3 s, since the header has whole seconds

test("deadlines follow the platform's latest answer, whatever somebody sets the computer's clock to", () => {
  const real = Date.now();
  expect(platformNow()).toEqual(near(real));
  noteTimeOf(answer(real));
  expect(onThisClock(real + hour)).toBe(real + hour);

  const clock = vi.spyOn(Date, 'now').mockReturnValue(real + 2 * hour);
  onTestFinished(() => clock.mockRestore());
  noteTimeOf(answer(real - 10 * hour, { age: '36000' })); // a server on the way had stored this answer for ten hours
  noteTimeOf(new Response());
  expect(platformNow()).toEqual(near(real));
  expect(onThisClock(real + hour)).toEqual(near(real + 3 * hour));
  expect(onThisClock(0)).toBe(0);

  noteTimeOf(answer(real - hour));
  expect(platformNow()).toEqual(near(real - hour));
});
