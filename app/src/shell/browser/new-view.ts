import { setTimeout as pause } from 'node:timers/promises';
import { unheard, type Session } from './pipe.ts';

/** After this time the browser is asked for its list of views, since a busy browser may never report a new one. */
const lookAfterMs = 250;

/**
 * Runs `add` and finds the view that it adds, recognised by the view's first address. Doesn't wait until `add` has
 * ended: use the returned `added` for that.
 */
export async function newView(browser: Session, address: string, add: () => Promise<unknown>) {
  const isIt = ({ type, url }: { type: string; url: string }) => type === 'webview' && url === address;
  const told = browser.next('Target.targetInfoChanged', ({ targetInfo }) => isIt(targetInfo));
  unheard(told);
  const added = add();
  await Promise.race([added, told]); // fails if the browser reports no new view for too long
  for (;;) {
    const news = await Promise.race([told, pause(lookAfterMs)]);
    if (news) return { targetId: news.targetInfo.targetId, added };
    const { targetInfos } = await browser.send('Target.getTargets');
    const listed = targetInfos.find(isIt);
    if (listed) return { targetId: listed.targetId, added };
  }
}
