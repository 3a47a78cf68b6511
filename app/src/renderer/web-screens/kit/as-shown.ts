import { isAsShown } from '../../controls/as-shown.ts';
import { t } from '../../words/lookup.ts';
import { useStage } from '../runtime/screen.ts';

interface Shown<Seen> {
  seen: Seen;
  /** Reads again what the owner sees. Returns undefined if the record has gone or somebody else has dealt with it. */
  read(): Promise<Seen | undefined>;
  show(now: Seen | undefined): unknown;
}

/**
 * Call the returned function before an action that sends, pays or approves something, or that locks a month of working
 * hours. It returns false, and tells the owner, if what they see is outdated.
 */
export function useAsShown() {
  const { box, portal, ctx } = useStage();
  return async <Seen>(shown: Shown<Seen>) => {
    const inSight = [...portal.querySelectorAll('dialog')].at(-1) ?? box;
    let isGone = false;
    async function read() {
      const now = await shown.read();
      isGone = now === undefined;
      return now;
    }
    if (await isAsShown<Seen | undefined>(inSight, { ...shown, read })) return true;
    ctx.toast(t(isGone ? 'seen_gone' : 'seen_changed'), 'error');
    return false;
  };
}
