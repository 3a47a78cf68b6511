// A line that tells how the last step went, and that stays visible while the view scrolls.
import { h, type Child } from '../../host/index.ts';
import { button } from './elements.ts';
import { livePart, type LivePart } from './live-part.ts';
import type { MakingContext } from './context.ts';
import { t } from './words.ts';

const FADES_MS = 12_000;

interface Told {
  text: string;
  isTrouble: boolean;
  /** Why the step failed. A new reason redraws the line, since the buttons from `waysOut` may depend on the reason. */
  reason?: string;
}

/**
 * An error stays until it is dismissed or the next step begins. Other messages disappear after a while. `waysOut` makes
 * buttons with which the owner can go on after an error.
 */
export function outcomeLine(
  ctx: MakingContext,
  told: () => Told,
  dismiss: () => void,
  waysOut?: () => Child,
): LivePart {
  let stopFading = () => {};
  return livePart('ck-told', told, () => {
    const { text, isTrouble } = told();
    stopFading();
    if (!text) return null;
    if (!isTrouble) stopFading = ctx.later(FADES_MS, dismiss);
    return [
      h(
        'p.ns-grow',
        { role: isTrouble ? 'alert' : 'status', class: isTrouble ? 'ck-error' : '', dir: 'auto' },
        text,
      ),
      waysOut?.(),
      button('', dismiss, { icon: 'close', small: true, title: t('close') }),
    ];
  });
}
