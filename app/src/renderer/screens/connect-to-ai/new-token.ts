// Creates a token for all apps or for one, with the ticked permissions. The token's value is shown once, in a text for
// the AI client, and stored nowhere.
import { isUnderWay } from '../../shared/under-way.ts';
import { busyButton } from '../../controls/busy-button.ts';
import { choiceButtons } from '../../controls/choice-buttons.ts';
import { keepFields } from '../../controls/kept-fields.ts';
import { literal } from '../../controls/panel-parts.ts';
import { button } from '../../shared/element.ts';
import { orFound } from '../../shared/unanswered.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import { copyText } from '../../shared/copy-text.ts';
import {
  asList,
  asRecord,
  asText,
  errorText,
  fill,
  h,
  acrossBusinesses,
  openOrder,
  secretPanel,
  type ScreenContext,
} from '../host/index.ts';
import { copyButton, field, status, statusLine, type Named } from '../kits/account/index.ts';
import {
  DEFAULT_ACCOUNT,
  fitting,
  GROUPS,
  isFull,
  PRESETS,
  switchMode,
  toggleGroup,
  type Mode,
} from './scopes.ts';
import { t } from './words.ts';

const COPIED_MS = 2200;
const TOKENS = '/api/auth/mcp-tokens';

export function newToken(ctx: ScreenContext, onMade: () => unknown) {
  const endpoint = `${ctx.webBase}/api/mcp`;
  let mode: Mode = 'account';
  let selected = [...DEFAULT_ACCOUNT];
  let apps: Named[] | undefined;
  const effective = () => fitting(selected, mode);

  const line = statusLine();
  const reveal = secretPanel(acrossBusinesses(ctx), {
    title: t('mcp.paste.title'),
    hint: t('mcp.receive.note'),
    dismiss: t('acc_dismiss'),
    copyButton: copySetup,
    onDismiss: () => submit.focus(),
  });
  const appChoice = h(
    'select',
    { disabled: true, onchange: paintSummary },
    h('option', { value: '' }, t('mcp.app.loading')),
  );
  const appTrouble = h('.ns-row');
  const appField = h('div', field(t('mcp.app.label'), appChoice));
  const reachLine = h('span', { dir: 'auto' });
  const scopeLine = h('span.mcp-scopes');
  const submit = busyButton('primary', t('mcp.create.button'), () => kept.save(create));

  const reaches = choiceButtons(
    { class: 'mcp-reach', name: () => t('mcp.receive.scope') },
    ['account', 'app'] as const,
    (one) => {
      const words = one === 'account' ? 'all' : 'app';
      return h(
        'button.ns-card',
        { type: 'button', onclick: () => setMode(one) },
        h('strong', t(`mcp.scope.${words}.title`)),
        h('span.muted', t(`mcp.scope.${words}.text`)),
      );
    },
  );

  const presets = choiceButtons(
    { class: 'ns-row', name: () => t('mcp.perm.heading') },
    ['read', 'build', 'full'] as const,
    (one) => button('', t(`mcp.preset.${one}`), () => choose(fitting(PRESETS[one], mode))),
  );

  const boxes = GROUPS.map((group) => {
    const box = h('input', { type: 'checkbox', onchange: () => choose(toggleGroup(selected, group, mode)) });
    const text = h('span.ns-faint');
    box.dataset.group = group.id;
    const node = h('label.mcp-group', box, h('span', h('strong', t(`mcp.group.${group.id}.title`)), text));
    return { group, box, text, node };
  });

  function choose(scopes: string[]) {
    selected = scopes;
    paint();
  }

  function setMode(next: Mode) {
    if (next === mode) return;
    mode = next;
    choose(switchMode(selected, next));
  }

  function paint() {
    const now = effective();
    reaches.mark(mode);
    presets.mark(isFull(now, mode) ? 'full' : ('' as 'full'));
    appField.hidden = mode === 'account';
    for (const { group, box, text } of boxes) {
      const held = group.scopes.filter((scope) => now.includes(scope)).length;
      const isOff = mode === 'app' && group.accountOnly;
      box.checked = held === group.scopes.length;
      box.indeterminate = held > 0 && !box.checked;
      box.disabled = isOff;
      fill(text, t(isOff ? 'mcp.perm.accountOnly' : `mcp.group.${group.id}.text`));
    }
    paintSummary();
  }

  const chosenApp = () => apps?.find(({ id }) => id === appChoice.value);

  function reach() {
    if (mode === 'account') return t('mcp.scopeLabel.all');
    const app = chosenApp();
    return app ? `${app.name} (${app.id})` : t('mcp.scopeLabel.selected');
  }

  function paintSummary() {
    const now = effective();
    fill(reachLine, reach());
    fill(scopeLine, isFull(now, mode) ? t('mcp.preset.full') : literal(now.join(', ')));
    const isMaking = making.isUnderWay();
    fill(submit, t(isMaking ? 'mcp.create.working' : 'mcp.create.button'));
    submit.disabled = isMaking ? !isUnderWay(submit) : mode === 'app' && !chosenApp();
  }

  /** `text` is empty if the answer with the token was lost. */
  const making = openOrder<{ text: string; name: string }>(acrossBusinesses(ctx), 'token', {
    isOnlyHere: true,
    changed: paintSummary,
    done({ text, name }) {
      if (text) reveal.show(text, { name });
      status(
        line,
        text ? t('mcp.msg.created') : t('mcp_no_token', { tab: t('mcp.tokens.title') }),
        text ? 'ok' : 'error',
      );
      onMade();
    },
    failed: (failure) => status(line, errorText(failure, t('mcp.msg.createFailed')), 'error', failure),
  });

  async function create() {
    status(line);
    const [app, scopes, label] = [mode === 'app' ? chosenApp() : undefined, effective(), reach()];
    const missing =
      mode === 'app' && !app ? 'mcp.msg.chooseApp' : !scopes.length && 'mcp.msg.choosePermission';
    if (missing) {
      status(line, t(missing), 'error');
      return false;
    }
    let isMade = false;
    const wish = {
      label: `Account MCP - ${app ? app.name : 'all owned apps'}`,
      app_id: app?.id ?? '',
      scopes,
    };
    await making.place(async () => {
      const answer = asRecord(
        await orFound<unknown>(
          TOKENS,
          () => ctx.api('POST', TOKENS, wish),
          async () => ({}),
        ),
      );
      isMade = true;
      const token = asText(answer.token);
      const granted = asList(answer.scopes).map(asText);
      const text = token && connectionText(token, label, granted.length ? granted : scopes);
      return { text, name: label };
    });
    return isMade;
  }

  /** The text for the AI client, which is always in English. */
  function connectionText(token: string, reached: string, scopes: string[]) {
    const server = { url: endpoint, headers: { Authorization: `Bearer ${token}` } };
    return [
      'Connect to my account with this MCP server.',
      `Reach: ${reached}`,
      `Permissions: ${scopes.join(', ')}`,
      `Documentation: ${endpoint}/docs`,
      '',
      JSON.stringify({ mcpServers: { zevovozo: server } }, null, 2),
    ].join('\n');
  }

  function copySetup(text: string, onCopied: () => void) {
    const copy = busyButton('primary', t('mcp.paste.copy'), async () => {
      if (!(await copyText(text))) return status(line, t('mcp.msg.copyFailed'), 'error');
      onCopied();
      fill(copy, t('copied'));
      ctx.toast(t('mcp.msg.copied'), 'ok');
      ctx.later(COPIED_MS, () => fill(copy, t('mcp.paste.copy')));
    });
    return copy;
  }

  paint();
  reaches.node.ariaBusy = 'true'; // until the owner's apps are read, from which one can be chosen
  const node = h(
    '.ns-stack.mcp-create',
    line,
    reveal.node,
    h('div', h('h2', t('mcp.create.title')), h('p.muted', t('mcp.create.text'))),
    reaches.node,
    appField,
    appTrouble,
    h('div', h('h3', t('mcp.perm.heading')), h('p.muted', t('mcp.perm.help'))),
    presets.node,
    h(
      '.mcp-groups',
      boxes.map(({ node }) => node),
    ),
    h(
      'section.ns-card.ns-stack',
      h('h3', t('mcp.receive.title')),
      h(
        '.ns-row',
        h('span.muted', t('mcp.receive.endpoint')),
        h('.ns-grow', literal(endpoint)),
        copyButton(ctx, endpoint),
      ),
      h('p', h('span.muted', t('mcp.receive.scope')), ' ', reachLine),
      h('p', h('span.muted', t('mcp.perm.heading')), ' ', scopeLine),
      h('p.ns-faint', t('mcp.receive.note')),
    ),
    h('.ns-row.ns-end', submit),
  );
  const kept = keepFields(node, {
    ...ctx.copyOf('token'),
    fields: {
      mode: {
        get: () => mode,
        set(next: Mode) {
          mode = next;
          paint();
        },
      },
      scopes: {
        get: () => selected,
        set: choose,
      },
      app: appChoice,
    },
  });
  return {
    node,
    /** Shows that the apps couldn't be read. A token for all apps can still be created. */
    appsFailed(retry: () => Promise<void>) {
      reaches.node.ariaBusy = null;
      fill(
        appTrouble,
        h('p.ns-error', { role: 'alert' }, t('acc_mcp_apps_failed')),
        busyButton('ghost', t('request_retry'), retry),
      );
    },
    offerApps(owned: Named[]) {
      fill(appTrouble);
      reaches.node.ariaBusy = null;
      const chosen = appChoice.value;
      apps = owned;
      fill(
        appChoice,
        owned.length
          ? owned.map(({ id, name }) => h('option', { value: id }, inOwnDirection(name)))
          : h('option', { value: '' }, t('mcp.app.none')),
      );
      appChoice.disabled = !owned.length;
      appChoice.value = owned.some(({ id }) => id === chosen) ? chosen : (owned[0]?.id ?? '');
      kept.mergeRecord({ app: appChoice.value });
      paint();
    },
  };
}
