// The web page that the agent last looked at during its run, with a picture of what it saw.
import type { PageViewed } from '../../../../shared/records/action.ts';
import { el } from '../../../shared/element.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { sidePane } from '../../ground/layout/index.ts';
import { isOfHere } from './commands.ts';
import { onWorkLeft } from './place.ts';
import { paintTabBy } from './work-tabs.ts';
import { writtenLtr } from './work-words.ts';

const changed = listeners();
let page: PageViewed | undefined;

/** The web page that the open conversation's agent last looked at, if any. */
export const viewedPage = () => (page && isOfHere(page) ? page : undefined);
export const onPageChanged = changed.add;

export function startViewedPage() {
  qv2.onPageViewed((viewed) => isOfHere(viewed) && take(viewed));
  qv2.onRunSettled(({ conversationId, runId }) => {
    if (page?.conversation_id === conversationId || page?.run_id === runId) take(undefined);
  });
  onPageChanged(paintTabBy('page', paintPage));
  onWorkLeft(() => sidePane.closeTab('page'));
}

function take(next: PageViewed | undefined) {
  page = next;
  changed.tell();
}

/** Shows the web page in its tab. After the run, an open tab keeps showing it. */
function paintPage(body: HTMLElement) {
  const shown = viewedPage();
  if (!shown) return;
  body.replaceChildren(
    writtenLtr(el('p', 'work-page-address', shown.address)),
    Object.assign(el('img', 'work-page-picture'), { src: shown.picture, alt: shown.title }),
  );
}
