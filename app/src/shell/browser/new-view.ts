import { setTimeout as pause } from 'node:timers/promises';
import { unheard, type Session } from './pipe.ts';

/** A busy browser may list a new view without ever telling of it. */
const lookAfterMs = 250;

/** The target of the view that `add` brings, recognised by its first address. */
export async function newView(browser: Session, address: string, add: () => Promise<unknown>) {
  const isIt = ({ type, url }: { type: string; url: string }) => type === 'webview' && url === address;
  const told = browser.next('Target.targetInfoChanged', ({ targetInfo }) => isIt(targetInfo));
  unheard(told);
  const added = add();
  await Promise.race([added, told]); // a view that neither comes nor is told of has failed in the end
  await added;
  for (;;) {
    const news = await Promise.race([told, pause(lookAfterMs)]);
    if (news) return news.targetInfo.targetId;
    const { targetInfos } = await browser.send('Target.getTargets');
    const listed = targetInfos.find(isIt);
    if (listed) return listed.targetId;
  }
}
