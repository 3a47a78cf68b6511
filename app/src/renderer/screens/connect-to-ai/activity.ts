// The latest tool calls by outside AI clients.
import { busyButton } from '../../controls/busy-button.ts';
import { literal } from '../../controls/panel-parts.ts';
import {
  asNumber,
  asRecord,
  asText,
  badge,
  emptyNote,
  fmtDate,
  h,
  listIn,
  loadedView,
  type ScreenContext,
} from '../host/index.ts';
import { t } from './words.ts';

const SHOWN = 40;

const readCall = (entry: unknown) => {
  const one = asRecord(entry);
  const at = one.created_at_iso || one.created_at;
  return {
    tool: asText(one.tool_name) || 'tool',
    status: asText(one.status),
    appId: asText(one.app_id),
    by: asText(one.token_label) || asText(one.token_prefix),
    error: asText(one.error_message),
    at: typeof at === 'number' ? new Date(asNumber(at) * 1000).toISOString() : asText(at),
  };
};

export function callLog(ctx: ScreenContext, appName: (id: string) => string) {
  const view = loadedView(ctx, {
    key: 'audit',
    load: async () => listIn(await ctx.get('/api/mcp/audit?limit=80'), 'logs').map(readCall),
    paint: (calls) =>
      calls.length
        ? h('ul.panel-rows', calls.slice(0, SHOWN).map(callRow))
        : emptyNote(t('mcp.audit.emptyTitle'), t('mcp.audit.emptyText')),
    failed: t('acc_mcp_audit_failed'),
  });

  function callRow({ tool, status, appId, by, error, at }: ReturnType<typeof readCall>) {
    const when = fmtDate(at, { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' });
    return h(
      'li.acc-log-row.ns-row',
      h(
        '.ns-grow',
        h(
          '.ns-row',
          h('strong', literal(tool)),
          badge(status || t('mcp.audit.unknown'), status === 'success' ? 'ok' : 'bad'),
          !!appId && badge(appName(appId), 'accent'),
        ),
        h('p.ns-faint', h('bdi', by || t('mcp.token.default')), !!error && [' | ', h('bdi', error)]),
      ),
      h('time.ns-faint', when || '-'),
    );
  }

  const refresh = busyButton('', t('refresh'), view.reload);
  const head = h('.ns-row', h('p.muted.ns-grow', t('mcp.audit.text')), refresh);
  return { ...view, node: h('.ns-stack', head, view.node) };
}
