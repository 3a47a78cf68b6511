// The tab "Preview" of the side pane: a bar, and below it a web page or a document.
import { isDoc } from '../../../../shared/document-blocks.ts';
import type { PreviewState } from '../../../../shared/records/preview.ts';
import { isWebAddress } from '../../../../shared/web-address.ts';
import { button, el } from '../../../shared/element.ts';
import { fileNameOf } from '../../../shared/file-name.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { t } from '../../../words/lookup.ts';
import { openInBrowser, sidePane } from '../layout/index.ts';
import { docView, forgetDocument } from './document-view.ts';
import { loader } from './loading-light.ts';
import { openPage, stopPage } from './page-holder.ts';
import { previewBar, type BarAction } from './preview-bar.ts';

/** Opens an address in the tab. False if it isn't a web address, or was opened in the system's browser instead. */
export async function open(url: string): Promise<boolean> {
  if (!isWebAddress(url)) return false;
  const body = sidePane.open({ id: 'preview', title: () => t('side_preview'), icon: 'link' });
  body.classList.add('preview-body');
  sidePane.takeFocus();
  if (isDoc(url)) {
    showDoc(body, url);
    return true;
  }
  const opened = await showPage(body, url);
  if (!opened) void openInBrowser(url);
  return opened;
}

/** Stops and closes the preview. Called when another business is opened, because the preview belongs to the old one. */
export function closePreview() {
  stopPage();
  if (sidePane.shows('preview')) sidePane.hide();
  sidePane.closeTab('preview');
}

function showDoc(body: HTMLElement, url: string, title = '') {
  stopPage();
  let view = docView(url, { title });
  const bar = previewBar((action) => {
    if (action === 'browser') return openInBrowser(url);
    forgetDocument(url); // the agent may have changed the document
    view.replaceWith((view = docView(url, { title })));
  });
  bar.showDocument(url, title || fileNameOf(url));
  body.replaceChildren(bar.element, view);
}

function showPage(body: HTMLElement, asked: string): Promise<boolean> {
  let now = { url: asked, loading: true, back: false, forward: false };
  let holdsPage = true;
  const bar = previewBar(go);
  const viewport = el('div', 'preview-view');
  const light = viewport.appendChild(loader());
  const note = el('div', 'preview-note fail-note hidden');
  bar.showPage(now);
  body.replaceChildren(bar.element, note, viewport);

  function go(action: BarAction) {
    if (holdsPage) return qv2.previewGo(action).then(paint, () => {});
    return action === 'browser' ? openInBrowser(now.url) : open(now.url);
  }

  function paint(state: PreviewState) {
    if (!holdsPage) return;
    if (state.loading) showNote(false);
    now = state;
    bar.showPage(now);
    light.classList.toggle('hidden', state.ready);
    viewport.style.backgroundColor = state.background; // visible while the page is hidden for a dialog or menu
  }

  /** Shows the note with the reload button in place of the page, or the page again. */
  function showNote(shown: boolean) {
    note.classList.toggle('hidden', !shown);
    viewport.classList.toggle('hidden', shown);
  }

  function offerReload(...reason: HTMLElement[]) {
    const reload = button(
      'ghost',
      () => t('preview_reload'),
      () => go('reload'),
    );
    note.replaceChildren(...reason, reload);
    showNote(true);
  }

  return openPage(asked, {
    element: viewport,
    radius: 0,
    onState: paint,
    onFile: (url, name) => showDoc(body, url, name),
    onFailed() {
      const sentence = el('p', 'empty', () => t('preview_failed'));
      sentence.role = 'alert';
      offerReload(sentence);
    },
    onLost() {
      holdsPage = false;
      bar.showPage({ url: now.url, loading: false, back: false, forward: false });
      offerReload();
    },
  });
}
