// The window itself follows no link. Web addresses open beside the chat or in the system's browser, others don't open.
import { qv2 } from '../../../shared/qv2.ts';
import { t } from '../../../words/lookup.ts';
import { showPassingNotice } from './notices.ts';

let preview: ((address: string) => void) | undefined;

export function startLinks() {
  document.addEventListener('click', followLink);
  document.addEventListener('auxclick', (event) => event.button === 1 && followLink(event));
}

/** From now on, a plain click on a link in the conversation calls `open`, unless the link has `rel="external"`. */
export function previewLinksWith(open: (address: string) => void) {
  preview = open;
}

function followLink(event: MouseEvent) {
  const link = event.target instanceof Element && event.target.closest('a[href]');
  if (!link) return;
  event.preventDefault();
  const address = link.getAttribute('href') ?? '';
  if (!/^https?:\/\//i.test(address)) return;
  const plainClick = event.type === 'click' && !event.ctrlKey && !event.metaKey;
  if (preview && plainClick && link.closest('.transcript') && !link.matches('[rel~=external]'))
    preview(address);
  else void openInBrowser(address);
}

/** Opens an address in the system's browser. If the address can't be opened, a notice says so. */
export async function openInBrowser(address: string) {
  const { ok } = await qv2.openExternal(address).catch(() => ({ ok: false }));
  if (ok) return;
  showPassingNotice('link', { title: () => t('link_not_opened'), body: address, tone: 'bad', compact: true });
}
