// The upload on the empty board: makes a new item from a file, and opens its review.
import { busyButton } from '../../../controls/busy-button.ts';
import { cut } from '../../../../shared/cut.ts';
import { h, type ScreenContext } from '../../host/index.ts';
import { failureText, icon, mediaKind, uploadVersion } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import { t } from '../words.ts';

const ACCEPT = 'video/mp4,video/quicktime,video/webm,.m4v,image/jpeg,image/png,image/webp';

/**
 * `view` is the board's context. If the owner has left the board when the upload ends, or is busy in a sheet over it,
 * only a toast shows.
 */
export function firstUpload(view: ScreenContext, hub: Hub) {
  const { ctx, calls } = hub;
  const status = h('p.hub-busy', { role: 'status' });
  const button = busyButton('', '', choose);
  button.append(icon('upload'), t('upload'));

  async function choose() {
    const [file] = await ctx.chooseFiles({ accept: ACCEPT });
    if (file) await upload(file);
  }

  async function upload(file: File) {
    const kind = mediaKind(file);
    if (kind === 'other') return ctx.toast(t('media.hintVideo'), 'error');
    const title = cut(file.name.replace(/\.[^.]*$/, ''), 200) || t('newIdea');
    status.textContent = t('uploadingNew', { n: file.name });
    try {
      const item = await calls.addItem({
        ...{ title, kind, business_id: hub.pickedBusiness(), platforms: [], stage: 'idea' },
      });
      await uploadVersion(ctx, item.id, file);
      if (view.signal.aborted || hub.over.querySelector('dialog[open]'))
        return ctx.toast(t('review.uploadDone', { n: file.name }), 'ok');
      hub.openItem(item.id);
    } catch (failure) {
      ctx.toastFailure(failure, failureText(failure, t('review.uploadFailed')));
    } finally {
      status.textContent = '';
      void hub.reloadLists(); // also after a failure: the item may have been made
    }
  }

  return { button, status };
}
