// Runs every change of the security tab, one at a time, and shows the outcome in one line.
import { errorText, readFailure, type ScreenContext } from '../../host/index.ts';
import { status, statusLine } from '../../kits/account/index.ts';
import { t, type ProfileWord } from '../words.ts';

export type SecurityActions = ReturnType<typeof securityActions>;

interface Around {
  paint(): void;
  reload(): Promise<void>;
  /** Called when a code was refused. */
  onRefused(): void;
}

/** The platform's statuses for a wrong code. Other failures, such as a lost connection, say nothing about the code. */
const REFUSED = [400, 403, 422];

export function securityActions(ctx: ScreenContext, { paint, reload, onRefused }: Around) {
  const line = statusLine();
  let isBusy = false;
  let afterwards: (() => void)[] = [];

  function say(text: string, kind: '' | 'ok' | 'error' = '') {
    status(line, text, kind);
  }

  function whyFailed(failure: unknown, refused?: ProfileWord) {
    const { status, message } = readFailure(failure);
    if (status === 429 || /too many/i.test(message)) return t('acc_profile_sec_twoStep_tooMany');
    if (!refused || !REFUSED.includes(status)) return errorText(failure, t('acc_profile_sec_error_generic'));
    onRefused();
    return t(refused);
  }

  return {
    line,
    say,
    reload,
    isBusy: () => isBusy,
    /** Runs a change. `refused` is the sentence for a wrong code. */
    async run(work: () => Promise<unknown>, refused?: ProfileWord) {
      if (isBusy) return;
      isBusy = true;
      afterwards = [];
      say('');
      paint();
      let why = '';
      try {
        await work();
      } catch (failure) {
        why = whyFailed(failure, refused);
      }
      isBusy = false;
      if (ctx.signal.aborted) return;
      if (why) say(why, 'error');
      paint();
      for (const run of afterwards) run();
    },
    /** Runs a function once the action has ended. */
    afterwards: (run: () => void) => void afterwards.push(run),
  };
}
