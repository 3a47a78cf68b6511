import { isAsShown } from '../../controls/as-shown.ts';
import { t } from '../../words/lookup.ts';
import { useStage } from '../runtime/screen.ts';

interface Shown<Seen> {
  seen: Seen;
  read(): Promise<Seen>;
  show(now: Seen): unknown;
}

/** Before what sends, pays, approves or locks: false, and said so, when something else is there by now than the owner sees. */
export function useAsShown() {
  const { box, ctx } = useStage();
  return async <Seen>(shown: Shown<Seen>) => {
    if (await isAsShown(box, shown)) return true;
    ctx.toast(t('seen_changed'), 'error');
    return false;
  };
}
