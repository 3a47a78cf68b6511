// Parts shared by the views of an update.
import type { UpdateStatus } from '../../../../shared/records/update.ts';
import { meter } from '../../../controls/meter.ts';
import { button, el } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { isolate } from '../../../words/isolate.ts';
import { lookupLanguage } from '../../../words/lookup.ts';
import { percentOf, updateProgressLine } from './update-now.ts';
import { t } from './words.ts';

/** Writes a text, and hides an empty element. Unchanged text isn't written again: screen readers would repeat it. */
export function say(node: HTMLElement, text: () => string) {
  const now = text();
  if (node.textContent !== now) localize(node, text);
  node.hidden = !now;
}

/** Marks a control as busy without disabling it, which would drop the focus. */
export function markBusy(control: HTMLElement, isBusy: boolean) {
  control.ariaBusy = isBusy ? 'true' : null;
}

export const alertLine = () => h('p.update-failure', { role: 'alert', dir: 'auto', hidden: true });

export function progressPart() {
  const bar = meter(() => t('updates_title'));
  const line = el('p');
  const node = h('.update-progress', { hidden: true }, bar.element, line);
  return {
    node,
    show(state: UpdateStatus, isShown: boolean) {
      say(line, () => updateProgressLine(state));
      node.hidden = !isShown || line.hidden;
      bar.show(percentOf(state));
    },
  };
}

/** The first `most` release notes of a version. A line without a translation is shown in its original language. */
export function notesPart({ most = Infinity, heading = '' } = {}) {
  const node = h('section.update-notes', { hidden: true });
  let shown = '';
  return {
    node,
    show(update: UpdateStatus['update']) {
      if (shown === (shown = JSON.stringify(update))) return;
      const { version = '', notes = [], notes_by_language } = update ?? {};
      const lines = notes.slice(0, most).map((line, at) => {
        const text = () => notes_by_language?.[lookupLanguage()]?.[at] || line;
        return h('li', localize(el('bdi'), text));
      });
      const title = heading ? h(heading, () => t('whats_new_in', { version: isolate(version) })) : null;
      fill(node, title, h('ul', lines)).hidden = !lines.length;
    },
  };
}

/**
 * A button that opens the address of the full installer in the browser. `tell` gets the reason if that isn't possible,
 * else an empty text.
 */
export function downloadButton(label: () => string, tell: (sentence: () => string) => void) {
  return button('', label, async () => {
    const answer = await qv2.updateOpenDownload().catch(() => null);
    tell(() => (answer?.ok ? '' : t('update_site_refused')));
  });
}
