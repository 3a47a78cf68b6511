// The log of a secret: who used it, with which tool, and where it was sent.
import { literal } from '../../controls/panel-parts.ts';
import { badge, emptyNote, fmtDate, h, loadedView, type ScreenContext } from '../host/index.ts';
import { readAgents, readOwnedApps, type Named } from '../kits/account/index.ts';
import { listUses, type CloudSecret, type SecretUse } from './routes.ts';
import { code, t, tNodes } from './words.ts';

export function openUses(ctx: ScreenContext, { id, name }: CloudSecret) {
  // if the names can't be read, the log shows ids
  const namesOf = (pool: Promise<Named[]>) => pool.catch(() => []);
  const log = loadedView(ctx, {
    load: () => Promise.all([listUses(ctx, id), namesOf(readAgents(ctx)), namesOf(readOwnedApps(ctx))]),
    paint([uses, agents, apps]) {
      const names = new Map([...apps, ...agents].map((one) => [one.id, one.name]));
      const rows = uses.map((use) => useRow(use, names.get(use.target_id) ?? use.target_id));
      return rows.length ? h('ul.panel-rows', rows) : emptyNote(t('secretVault.usesEmpty'));
    },
    failed: t('vault_uses_load_failed'),
  });
  ctx.dialog({
    title: tNodes('secretVault.usesTitle', { name: code(name) }),
    body: [h('p.muted', t('secretVault.usesHint')), log.node],
    class: 'wide',
  });
}

const useRow = ({ tool, host, unattended, created_at }: SecretUse, user: string) =>
  h(
    'li.acc-log-row.ns-row',
    h('bdi.panel-row-title', user),
    [tool, host].filter(Boolean).map((fact) => h('span.muted', literal(fact))),
    unattended && badge(t('secretVault.unattended')),
    h('time.ns-faint', fmtDate(created_at)),
  );
