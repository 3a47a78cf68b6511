// A line at the top of the window, shown once after an update. The line leads to the release notes.
import { iconButton } from '../../../controls/icon-button.ts';
import { button } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { isolate } from '../../../words/isolate.ts';
import { openUpdates } from './updates-panel.ts';
import { t } from './words.ts';

const STANDS_MS = 14_000;

export function showWhatsNew(version: string) {
  if (document.getElementById('whats-new')) return;
  const toast = h(
    'div',
    { id: 'whats-new', role: 'status', popover: 'manual' },
    () => t('whats_new_updated', { version: isolate(version) }),
    button(
      'tiny-btn',
      () => t('whats_new_open'),
      () => (leave(), openUpdates()),
    ),
    iconButton('close', () => t('close'), leave),
  );
  document.body.appendChild(toast).showPopover();
  const timer = setTimeout(leave, STANDS_MS);

  function leave() {
    clearTimeout(timer);
    toast.remove();
    qv2.ackWhatsNew().catch(reportError);
  }
}
