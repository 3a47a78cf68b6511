import { isAsShown } from '../../controls/as-shown.ts';
import { t } from '../../words/lookup.ts';
import { useStage } from '../runtime/screen.ts';

interface Shown<Seen> {
  seen: Seen;
  /** Nothing when it has gone, or was dealt with by somebody else. */
  read(): Promise<Seen | undefined>;
  show(now: Seen | undefined): unknown;
}

/** Before what sends, pays, approves or locks: false, and said so, when something else is there by now than the owner sees. */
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
