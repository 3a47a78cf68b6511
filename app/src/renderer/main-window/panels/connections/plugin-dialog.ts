// The dialog for one service: its accounts, and the ways to connect another one. Updated in place.
import { oldNote } from '../../../controls/old-note.ts';
import { openDialog } from '../../../controls/open-dialog.ts';
import { h } from '../../../shared/h.ts';
import { pluginsCatalog, type CatalogEntry } from '../../../shared/plugins-catalog.ts';
import { mcpForm } from './connect-forms.ts';
import { connectorRow } from './connector-row.ts';
import { entryName } from './plugin-card.ts';
import { t } from './words.ts';

export function pluginDialog(entry: CatalogEntry, readAgain: () => Promise<void>, signal: AbortSignal) {
  const closing = new AbortController();
  const unverified = h('p.muted', () => t('plugins_unverified'));
  const unavailable = h('p.muted', () => t('plugins_unavailable'));
  const old = Object.assign(oldNote('', readAgain), { hidden: true });
  const about = entry.description || entry.docs;
  const row = connectorRow(entry, readAgain, closing.signal);

  const { node, closed } = openDialog({
    title: h('bdi', entryName(entry)),
    class: 'plugin-dialog',
    body: [
      h('p.muted', () => t('plugins_permissions')),
      unverified,
      unavailable,
      about &&
        h(
          'details',
          h('summary', () => t('plugins_service_info')),
          h('p', { dir: 'auto' }, about),
        ),
      old,
      row.node,
      entry.provider === 'mcp' && mcpForm(afterVerified),
    ],
    signal,
  });
  node.setAttribute('closedby', 'any');
  node.addEventListener('close', () => {
    closing.abort();
    for (const field of node.querySelectorAll<HTMLInputElement>('[type=password]')) field.value = '';
  });

  function afterVerified() {
    unverified.remove(); // this note would contradict the message that replaces the form
    return readAgain();
  }

  function show(latest: CatalogEntry) {
    entry = latest;
    old.hidden = true;
    unverified.hidden = !entry.instances.length;
    unavailable.hidden = pluginsCatalog.status(entry) !== 'unavailable';
    row.show(entry);
  }
  show(entry);
  node.querySelector<HTMLElement>('.modal-close')?.focus();

  const markOld = () => void (old.hidden = false);
  return {
    closed,
    /** Says that the accounts may be outdated. Call it when reading failed: this dialog hides the panel's notice. */
    markOld,
    /**
     * Updates the dialog. Some services are listed only while they have accounts, so a service that is missing is shown
     * without any. But if the list is incomplete (`isPartial`), the accounts stay, marked as perhaps outdated.
     */
    follow(entries: CatalogEntry[], isPartial: boolean) {
      const latest = entries.find(({ id }) => id === entry.id);
      if (latest || !isPartial) show(latest ?? { ...entry, instances: [] });
      else markOld();
    },
  };
}
