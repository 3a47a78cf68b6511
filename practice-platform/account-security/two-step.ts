// Checks one-time codes from authenticator apps, and the recovery codes for a lost phone.
import { randomBytes } from 'node:crypto';
import { Secret, TOTP } from 'otpauth';
import { Refusal } from '../server/routes.ts';

const MOST_WRONG = 5;
const WRONG_COUNT_FOR = 60_000;

const newRecoveryCodes = () =>
  Array.from({ length: 10 }, () => randomBytes(5).toString('hex').replace(/.{5}/, '$&-'));

export type TwoStep = ReturnType<typeof twoStepOf>;

export function twoStepOf(email: string) {
  const secret = new Secret();
  const totp = new TOTP({ issuer: 'Zevovozo', label: email, secret });
  let lastTaken = -1;
  let wrong: number[] = [];
  let recoveryCodes: string[] = [];

  function refuse(): never {
    wrong.push(Date.now());
    throw new Refusal(400, 'The code is invalid or has expired');
  }

  /** Refuses further tries while there were five wrong codes within the last minute. */
  function countWrong() {
    wrong = wrong.filter((at) => at > Date.now() - WRONG_COUNT_FOR);
    if (wrong.length >= MOST_WRONG) throw new Refusal(429, 'Too many attempts');
  }

  return {
    address: totp.toString(),
    secret: secret.base32,
    currentCode: () => totp.generate(),
    /** Accepts the code of the previous, the current or the next half minute. Each code works only once. */
    takeCode(code: string) {
      countWrong();
      const delta = totp.validate({ token: code, window: 1 });
      const counter = totp.counter() + (delta ?? 0);
      if (delta === null || counter <= lastTaken) refuse();
      lastTaken = counter;
    },
    takeRecoveryCode(code: string) {
      countWrong();
      if (!recoveryCodes.includes(code)) refuse();
      recoveryCodes = recoveryCodes.filter((one) => one !== code);
    },
    renewRecoveryCodes: () => (recoveryCodes = newRecoveryCodes()),
    recoveryCodesLeft: () => recoveryCodes.length,
  };
}
