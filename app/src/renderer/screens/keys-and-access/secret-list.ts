// The secrets by name, with who may use them and when they were used. Revoked secrets keep their rows and buttons.
import { outcomeBar } from '../../controls/outcome-bar.ts';
import { literal, panelRow, panelRows } from '../../controls/panel-parts.ts';
import { endCopies } from '../../controls/working-copy.ts';
import { iconEl } from '../../look/icons.ts';
import { joined } from '../../words/figures.ts';
import { isolate } from '../../words/isolate.ts';
import {
  badge,
  textWithoutSecret,
  emptyNote,
  fmtDate,
  h,
  loadedView,
  type ScreenContext,
} from '../host/index.ts';
import { rowActions, status, statusLine } from '../kits/account/index.ts';
import { openGrant, openRotate } from './change-dialogs.ts';
import { deleteSecret, listSecrets, restoreSecret, revokeSecret, type CloudSecret } from './routes.ts';
import { openUses } from './use-log.ts';
import { t } from './words.ts';

export function secretList(ctx: ScreenContext) {
  const count = new Intl.NumberFormat(ctx.lang, { numberingSystem: 'latn' }).format;
  const line = statusLine();
  let previews = new Map<string, string>();
  const begin = ctx.newest();
  const rows = panelRows(secretRow);
  const view = loadedView(ctx, {
    key: 'secrets',
    async load() {
      const isNewest = begin();
      const answer = await listSecrets(ctx);
      if (isNewest()) previews = answer.previews;
      return answer.secrets;
    },
    paint: (secrets) => (secrets.length ? rows(secrets) : emptyNote(t('secretsCard.empty'))),
    failed: t('secretsCard.errLoad'),
  });
  const changes = { onSaved: reload, sayFailed };

  function secretRow(secret: CloudSecret) {
    const { row, text, actions } = panelRow(iconEl('lock', 16));
    const { id, name, description, revoked } = secret;
    const preview = previews.get(id);
    row.dataset.secret = id;
    row.classList.toggle('vault-revoked', revoked);
    actions.remove();
    text.append(
      h(
        '.panel-row-title.ns-row',
        h('span.vault-name', { 'data-row-name': '' }, literal(name)),
        !!preview && h('span.muted', literal(preview)),
        revoked && badge(t('secretVault.revokedBadge'), 'bad'),
      ),
      h('p.muted', h('bdi', description)),
      h('p.panel-row-line', sharedLine(secret)),
      h('p.panel-row-line', usageLine(secret)),
      rowActions([
        ['share', t('share'), () => openGrant(ctx, secret, changes)],
        ['rotate', t('secretVault.rotate'), () => openRotate(ctx, secret, changes)],
        ['uses', t('secretVault.uses'), () => openUses(ctx, secret)],
        ['revoke', t(revoked ? 'restore' : 'revoke'), () => toggleRevoked(secret)],
        ['delete', t('delete'), () => remove(secret)],
      ]),
    );
    return row;
  }

  function sharedLine({ agent_ids: { length: agents }, app_ids: { length: apps } }: CloudSecret) {
    return agents + apps > 0 && t('secretsCard.sharedWith', { agents: count(agents), apps: count(apps) });
  }

  function usageLine({ use_count, last_used_at, rotated_at }: CloudSecret) {
    const used = use_count === 1 ? 'secretVault.usedCount_one' : 'secretVault.usedCount';
    return joined(
      use_count > 0
        ? t(used, { count: count(use_count), when: fmtDate(last_used_at) })
        : t('secretVault.usesEmpty'),
      rotated_at && t('secretVault.rotatedOn', { when: fmtDate(rotated_at) }),
    );
  }

  async function toggleRevoked({ id, name, revoked }: CloudSecret) {
    const question = t('secretVault.confirmRevoke', { name: isolate(name) });
    if (revoked || (await ctx.confirm(question, { ok: t('revoke'), danger: true })))
      await change(() => (revoked ? restoreSecret : revokeSecret)(ctx, id), t('secretsCard.errSave'));
  }

  async function remove({ id, name }: CloudSecret) {
    const question = t('secretsCard.confirmDelete', { name: isolate(name) });
    if (await ctx.confirm(question, { ok: t('delete'), danger: true }))
      await change(async () => {
        await deleteSecret(ctx, id);
        endCopies(ctx.copyOf('secret', id));
      }, t('secretsCard.errDelete'));
  }

  async function change(send: () => Promise<unknown>, failed: string) {
    status(line);
    await send().then(view.reload, (failure) => sayFailed(textWithoutSecret(failure, failed)));
  }

  function reload() {
    status(line);
    return view.reload();
  }

  function sayFailed(why: string) {
    status(line, why, 'error');
    line.scrollIntoView({ block: 'nearest' });
  }

  return { node: h('div', view.node, outcomeBar(line)), reload };
}
