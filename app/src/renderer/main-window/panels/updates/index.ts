// The places that show updates, whose code is loaded only when there is something to show.
import { qv2 } from '../../../shared/qv2.ts';
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';
import { onUpdateState, refreshUpdateState, updateState } from '../../ground/notices/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';

const views = lateWithWords(() => import('./update-views.ts'));

export const openUpdates = () => views.open((it) => it.openUpdates());

export function startUpdates() {
  offerPanel('btn-open-updates', openUpdates);
  onUpdateState(() => {
    const { required, update } = updateState() ?? {};
    void views[required || update ? 'use' : 'useIfRequested']((it) => it.paintUpdate());
  });
  // doesn't wait for the sign-in: a required update is also shown over the sign-in view. The app remembers that an
  // update is required, so this works without a network too
  const first = refreshUpdateState().catch(() => null); // if this fails, the next change of state shows the views
  whenSignedIn(async () => void ((await first)?.supported && offerWhatsNew()), { afterMainView: false });
}

async function offerWhatsNew() {
  const news = await qv2.whatsNew().catch(() => null); // if this fails, the next start of the app tries again
  if (news) await views.use((it) => it.showWhatsNew(news.version));
}
