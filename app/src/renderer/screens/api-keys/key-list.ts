// The keys by label and first characters. Revoked keys stay in the list.
import { busyButton } from '../../controls/busy-button.ts';
import { outcomeBar } from '../../controls/outcome-bar.ts';
import { literal, panelRow, panelRows, panelSection } from '../../controls/panel-parts.ts';
import { iconEl } from '../../look/icons.ts';
import { badge, emptyNote, fmtDay, h, loadedView, type ScreenContext } from '../host/index.ts';
import { status, statusLine } from '../kits/account/index.ts';
import { listKeys, revokeKey, type AccountApiKey } from './routes.ts';
import { t } from './words.ts';

export function keyList(ctx: ScreenContext) {
  const line = statusLine();
  const rows = panelRows(keyRow);
  const view = loadedView(ctx, {
    key: 'keys',
    load: () => listKeys(ctx),
    paint: (keys) =>
      keys.length ? rows(keys) : emptyNote(t('apiKeysPage.empty'), t('apiKeysPage.emptyHint')),
    failed: t('api_keys_load_failed'),
  });

  function keyRow(key: AccountApiKey) {
    const { row, text, actions } = panelRow(iconEl('lock', 16));
    row.dataset.key = key.id;
    row.classList.toggle('api-key-off', !key.is_active);
    const created = t('apiKeysPage.created', { date: fmtDay(key.created_at) });
    text.append(
      h(
        '.panel-row-title.ns-row',
        h('bdi', { 'data-row-name': '' }, key.label),
        !key.is_active && badge(t('apiKeysPage.revoked'), 'bad'),
      ),
      h('.panel-row-line.ns-row', literal(key.key_prefix), key.created_at && h('span', created)),
    );
    if (key.is_active) actions.append(busyButton('', t('revoke'), () => revoke(key)));
    return row;
  }

  async function revoke({ id }: AccountApiKey) {
    if (!(await ctx.confirm(t('apiKeysPage.revokeConfirm'), { ok: t('revoke'), danger: true }))) return;
    try {
      await revokeKey(ctx, id);
      await reload();
    } catch (failure) {
      status(line, failure);
      line.scrollIntoView({ block: 'nearest' });
    }
  }

  function reload() {
    status(line);
    return view.reload();
  }

  const node = panelSection(t('apiKeysPage.yourKeys'));
  node.append(view.node, outcomeBar(line));
  return { node, reload };
}
