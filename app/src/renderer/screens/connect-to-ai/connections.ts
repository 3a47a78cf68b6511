// All tokens and connected apps with access to the account, and the clients that used them.
import { busyButton } from '../../controls/busy-button.ts';
import { outcomeBar } from '../../controls/outcome-bar.ts';
import { literal } from '../../controls/panel-parts.ts';
import { route } from '../../../shared/platform-path.ts';
import { appendRows, firstRows } from '../../shared/long-list.ts';
import { formatNumber } from '../../words/figures.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import {
  asNumber,
  asRecord,
  badge,
  emptyNote,
  errorText,
  fmtDate,
  fmtDay,
  h,
  isKeyOf,
  listIn,
  loadedView,
  type ScreenContext,
} from '../host/index.ts';
import { status, statusLine } from '../kits/account/index.ts';
import { sinceText } from './since.ts';
import { accessOf } from './scopes.ts';
import { readToken, tokenRows, type Client, type TokenRow } from './token-rows.ts';
import { t } from './words.ts';

const SHOWN_CLIENTS = 3;

const states = {
  active: ['mcp.token.active', 'ok'],
  expired: ['mcp.status.expired', 'warn'],
  revoked: ['mcp.token.revoked', 'bad'],
  replaced: ['mcp.status.replaced', ''],
} as const;

const day = (seconds: number) =>
  seconds && Number.isFinite(seconds) ? fmtDay(new Date(seconds * 1000)) : '';

export function tokenList(ctx: ScreenContext, appName: (id: string) => string) {
  const line = statusLine();
  const drawn = firstRows(10);
  const view = loadedView(ctx, {
    key: 'tokens',
    async load() {
      const answer = asRecord(await ctx.get('/api/auth/mcp-tokens'));
      const quota = asRecord(answer.quota);
      return {
        tokens: listIn(answer, 'tokens').map(readToken),
        daily: asNumber(quota.mcp_calls_per_24h),
        minute: asNumber(quota.mcp_calls_per_minute),
      };
    },
    paint({ tokens, daily, minute }) {
      const now = Date.now() / 1000;
      const rows = tokenRows(tokens, now);
      return [
        daily > 0 &&
          h(
            'p.mcp-allowance',
            h('strong', t('acc_mcp_allow_daily', { daily: formatNumber(daily) })),
            minute > 0 && h('span.muted', ' ', t('acc_mcp_allow_minute', { minute: formatNumber(minute) })),
          ),
        rows.length
          ? appendRows(h('ul.panel-rows'), rows, (row) => tokenRow(row, now), drawn)
          : emptyNote(t('mcp.tokens.emptyTitle'), t('mcp.tokens.emptyText')),
      ];
    },
    failed: t('acc_mcp_tokens_failed'),
  });

  function tokenRow(row: TokenRow, now: number) {
    const { token, status: state } = row;
    const { isOAuth, connection, label, renews, revokedAt } = token;
    const name = (isOAuth && connection.name) || label || t(isOAuth ? 'mcp.kind.oauth' : 'mcp.token.default');
    const [word, tone] = isKeyOf(states, state) ? states[state] : states.replaced;
    const revokeButton = busyButton('danger', t('revoke'), () => revoke(row));
    const note =
      state === 'revoked' && revokedAt
        ? t('mcp.status.revokedOn', { date: day(revokedAt) })
        : state === 'active' && isOAuth && renews && t('mcp.status.renews');
    return h(
      'li.mcp-token',
      { class: !['active', 'expired'].includes(state) && 'past', dataset: { token: token.id } },
      h(
        '.ns-row',
        h(
          '.ns-grow',
          h('.ns-row', h('strong', h('bdi', { 'data-row-name': '' }, name)), badge(t(word), tone)),
          h(
            'p.ns-faint',
            t(isOAuth ? 'mcp.kind.oauth' : 'mcp.kind.api'),
            isOAuth && connection.id ? [' · ', literal(connection.id)] : null,
          ),
          !!note && h('p.ns-faint', note),
        ),
        state === 'active' && revokeButton,
      ),
      facts(row, now),
    );
  }

  function facts({ token, createdAt, lastActivity, uses, clients }: TokenRow, now: number) {
    const reach = h('bdi', token.appId ? appName(token.appId) : t('mcp.scope.all.title'));
    reach.dataset.tip = token.scopes.join(', ');
    const last = h('span', lastActivity ? sinceText(lastActivity, now) : t('mcp.time.never'));
    if (lastActivity) last.dataset.tip = fmtDate(new Date(lastActivity * 1000));
    const cell = (word: Parameters<typeof t>[0], ...content: Parameters<typeof h>[2][]) =>
      h('div', h('dt.ns-faint', t(word)), h('dd', content));
    return h(
      'dl.mcp-facts',
      cell('mcp.table.token', literal(token.prefix)),
      cell('mcp.table.access', reach, h('div.ns-faint', accessText(token.scopes, !!token.appId))),
      cell('mcp.table.created', day(createdAt)),
      cell('mcp.table.lastUsed', last, uses > 0 && h('div.ns-faint', usedText(uses))),
      cell(
        'mcp.table.client',
        clients.length
          ? clientBadges(clients)
          : h('span.muted', t(lastActivity || uses ? 'mcp.client.unrecorded' : 'mcp.client.none')),
      ),
    );
  }

  const usedText = (uses: number) =>
    uses === 1 ? t('mcp.token.usedOnce') : t('mcp.token.usedTimes', { count: formatNumber(uses) });

  async function revoke({ token }: TokenRow) {
    const { id, isOAuth, connection, label } = token;
    const app = inOwnDirection(connection.name || label || t('mcp.kind.oauth'));
    const question = isOAuth ? t('mcp.msg.revokeConnectionConfirm', { app }) : t('mcp.msg.revokeConfirm');
    if (!(await ctx.confirm(question, { ok: t('revoke'), danger: true }))) return;
    status(line);
    try {
      await ctx.api('DELETE', route`/api/auth/mcp-tokens/${id}`);
      status(line, t('mcp.msg.revoked'), 'ok');
      await view.reload();
    } catch (failure) {
      status(line, errorText(failure, t('mcp.msg.revokeFailed')), 'error', failure);
    }
  }

  const refresh = busyButton('', t('refresh'), view.reload);
  const head = h('.ns-row', h('p.muted.ns-grow', t('mcp.tokens.text')), refresh);
  return { ...view, node: h('.ns-stack', head, view.node, outcomeBar(line)) };
}

function accessText(scopes: string[], isOneApp: boolean) {
  const access = accessOf(scopes, isOneApp);
  if (access.level === 'none') return '';
  if (access.level !== 'some') return t(`mcp.preset.${access.level}`);
  const names = access.groups.map((id) => t(`mcp.group.${id}.title`));
  const more = names.length - 2 + access.others;
  const shown = names.slice(0, 2).join(', ');
  return more > 0 ? `${shown} ${t('mcp.access.more', { count: more })}` : shown;
}

function clientBadges(clients: Client[]) {
  const more = clients.length - SHOWN_CLIENTS;
  return h(
    '.ns-row.mcp-clients',
    clients.slice(0, SHOWN_CLIENTS).map(({ name, version, detail }) => {
      const made = badge(name && detail ? `${name} (${detail})` : name, 'accent');
      made.dir = 'auto';
      made.dataset.tip = [name, version].filter(Boolean).join(' ');
      return made;
    }),
    more > 0 && h('span.ns-faint', t('mcp.access.more', { count: more })),
  );
}
