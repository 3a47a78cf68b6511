// What the open conversation needs from the owner: approvals, and accounts to connect.
import { fill, h } from '../../shared/h.ts';
import { noteFocus } from '../../shared/replace-rows.ts';
import { serviceName } from '../../shared/service-names.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import { schedOps } from '../live-model/polling.ts';
import { fieldsOf, listIn, type Fields } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { convLocal } from '../page/environment.ts';
import { failureWords } from '../page/platform-access.ts';
import { Live } from '../page/routes.ts';
import { enc, str } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import {
  approvalsChanged,
  isDeciding,
  readApprovals,
  stillPending,
  type Approval,
} from '../waiting/approvals.ts';
import { approvalActs } from '../waiting/waiting-list.ts';
import { t } from '../words/words.ts';
import { panelMissions, readWanted, RS, whileHere } from './panel-state.ts';

const MOST_APPROVALS = 4;
const MOST_REQUESTS = 3;
const READ_EVERY = 8000;
const POLL = 3000;
const MOST_POLLS = 100;
const POLLS_AFTER_CLOSING = 4;

interface AccessRequest {
  id: string;
  agentId: string;
  provider: string;
  service: string;
  reason: string;
  /** True if the account is connected already and only has to be shared with the agent. */
  isThere: boolean;
  accounts: string[];
  /** True if the owner can settle this only on the platform's site, for example by choosing one of several accounts. */
  elsewhere: boolean;
  connectUrl: string;
}

const NEEDS = { approvals: [] as Approval[], requests: [] as AccessRequest[], readAt: 0 };
const connecting = new Set<string>();
/** Requests for access that were settled on this page. A read that began earlier may still contain them. */
const settled = new Set<string>();
const draw = whenDifferent();

export const needsEl = h('.cv-needs', { hidden: true });

export function buildNeeds() {
  approvalsChanged.add(() => {
    NEEDS.approvals = NEEDS.approvals.filter(stillPending);
    paintNeeds();
    readWanted.tell();
  });
}

export function forgetNeeds() {
  Object.assign(NEEDS, { approvals: [], requests: [], readAt: 0 });
  paintNeeds();
}

export async function loadApprovals() {
  const { agentId, convId } = RS;
  const isHere = whileHere();
  const isAsked = panelMissions().some(({ runState }) => runState === 'approval');
  const isDue = (S.ops.get(agentId)?.pending_approvals ?? 0) > 0 || isAsked || NEEDS.approvals.length > 0;
  if (!agentId || convLocal() || !isDue) return;
  const answer = await Live.approvals(30, agentId).catch(() => undefined);
  if (!answer || !isHere()) return;
  NEEDS.approvals = readApprovals(answer).filter((one) => !one.convId || one.convId === convId);
  paintNeeds();
}

export async function loadAccess() {
  const { agentId, convId } = RS;
  const isHere = whileHere();
  if (!agentId || !convId || convLocal() || Date.now() - NEEDS.readAt < READ_EVERY) return;
  NEEDS.readAt = Date.now();
  const answer = await Live.access(agentId, convId).catch(() => undefined);
  if (!answer || !isHere()) return;
  NEEDS.requests = listIn(answer, 'requests')
    .filter(({ id, kind, status }) => str(id) && kind === 'connection' && status === 'pending')
    .map((row) => readRequest(row, agentId))
    .filter(({ id }) => !settled.has(id));
  paintNeeds();
}

function readRequest(row: Fields, askedId: string): AccessRequest {
  const extra = fieldsOf(row.extra);
  const target = str(row.target);
  const accounts = listIn(row, 'available_instances')
    .map(({ id }) => str(id))
    .filter(Boolean);
  const isThere = row.state === 'needs_grant';
  return {
    id: str(row.id),
    agentId: str(row.agent_id) || askedId,
    provider: target,
    service: str(row.target_label) || serviceName(target),
    reason: str(row.reason),
    isThere,
    accounts,
    elsewhere: Boolean(extra.zernio_platform) || (isThere && accounts.length > 1),
    connectUrl: str(row.connect_url) || str(extra.connect_url),
  };
}

const apart = { target: '_blank', rel: 'noopener' };

function paintNeeds() {
  const { approvals, requests } = NEEDS;
  const facts = [
    approvals.map((one) => [one.id, one.words.length, isDeciding(one)]),
    requests.map(({ id, isThere }) => [id, isThere, connecting.has(id)]),
  ];
  draw(facts, () => {
    const focusAgain = noteFocus(needsEl, 'button, a', 'key');
    const more = approvals.length - MOST_APPROVALS;
    const agents = { href: `/agents?agent=${enc(RS.agentId)}`, ...apart };
    fill(
      needsEl,
      requests.slice(0, MOST_REQUESTS).map(accessCard),
      approvals
        .slice(0, MOST_APPROVALS)
        .map((one) =>
          h(
            '.cv-need',
            h('p', { dir: 'auto' }, one.words || t('c_apAsk')),
            h('.wait-acts', approvalActs(one)),
          ),
        ),
      more > 0 && h('a', agents, t('c_apMore', { n: more })),
    );
    needsEl.hidden = !approvals.length && !requests.length;
    focusAgain();
  });
}

function accessCard(request: AccessRequest) {
  const { id, service: svc, reason, agentId, elsewhere, isThere, accounts } = request;
  const disabled = connecting.has(id);
  const act = (words: string, onclick: () => unknown, kind = 'primary') =>
    h(
      `button.${kind}` as 'button',
      { type: 'button', dataset: { key: `${kind} ${id}` }, disabled, onclick },
      words,
    );
  const card = { href: `/agents?agent=${enc(agentId)}&conv=${enc(RS.convId)}`, ...apart };
  const main = elsewhere
    ? h('a', card, t('ax_connect', { svc }))
    : isThere
      ? act(t('ax_share', { svc }), () => share(request, accounts[0]))
      : act(disabled ? t('ax_waiting') : t('ax_connect', { svc }), () => connect(request));
  return h(
    '.cv-need',
    h('b', t('ax_head', { svc })),
    reason && h('p.muted', { dir: 'auto' }, reason),
    h(
      '.wait-acts',
      main,
      act(t('ax_later'), () => dismiss(request), 'ghost'),
    ),
  );
}

function drop({ id }: AccessRequest) {
  settled.add(id);
  NEEDS.requests = NEEDS.requests.filter((one) => one.id !== id);
  connecting.delete(id);
  paintNeeds();
}

async function share(request: AccessRequest, account = '') {
  try {
    await Live.grantAccess(request.agentId, request.id, account);
    drop(request);
    schedOps(0);
  } catch (failure) {
    const detail = failureWords(failure, t('network'));
    if (detail) toast(t('ax_fail', { detail }));
    connecting.delete(request.id);
    paintNeeds();
  }
  readWanted.tell();
}

async function dismiss(request: AccessRequest) {
  drop(request);
  // tells the platform, because the next read would otherwise show the request again
  await Live.dismissAccess(request.agentId, request.id).catch(() => settled.delete(request.id));
  NEEDS.readAt = 0;
}

/**
 * Where to connect a service: the address `given` if it is a web address, else the site's own page. Any other kind of
 * address could run a script on this page, which has the owner's token.
 */
function safeConnectUrl(given: string, provider: string): string {
  const own = `/connections?connect=${enc(provider.split(':').at(-1)!)}`;
  const address = given ? URL.parse(given, location.origin) : null;
  return address && /^https?:$/.test(address.protocol) ? address.href : own;
}

function connect(request: AccessRequest) {
  const { id, connectUrl, provider } = request;
  if (connecting.has(id)) return;
  const opened = window.open(
    safeConnectUrl(connectUrl, provider),
    'qve2_provider_connect',
    'width=640,height=780',
  );
  connecting.add(id);
  paintNeeds();
  let polls = 0;
  async function look() {
    if (!connecting.has(id)) return;
    polls++;
    const answer = await Live.instances(provider).catch(() => undefined);
    const live = listIn(answer, 'instances').filter(
      ({ id: instance, status }) =>
        str(instance) && ['active', 'connected', 'ready', ''].includes(str(status).toLowerCase()),
    );
    if (live.length) return void share(request, live.length === 1 ? str(live[0]!.id) : '');
    const hasLeft = opened?.closed && polls > POLLS_AFTER_CLOSING;
    if (!hasLeft && polls <= MOST_POLLS) return void setTimeout(look, POLL);
    connecting.delete(id);
    NEEDS.readAt = 0;
    paintNeeds();
    toast(t('ax_gaveUp'));
  }
  setTimeout(look, POLL);
}
