// The accounts of a service, with buttons to connect, share and remove them.
import type { ConnectionInstance } from '../../../../shared/records/connection.ts';
import { askLine } from '../../../controls/ask-line.ts';
import { iconLabel } from '../../../controls/icon-label.ts';
import { actionButton } from '../../../controls/panel-card.ts';
import { focusFirstField } from '../../../controls/panel-form.ts';
import { button } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { canSignIn, takesToken, type CatalogEntry } from '../../../shared/plugins-catalog.ts';
import { rowsById } from '../../../shared/rows-by-id.ts';
import { accountRow } from './account-row.ts';
import { tokenForm } from './connect-forms.ts';
import { entryName } from './plugin-card.ts';
import {
  cancelSignInAt,
  checkSignInAt,
  forgetOutcome,
  onSignIns,
  signInAt,
  startSignInAt,
} from './sign-ins.ts';
import { t } from './words.ts';

/** The accounts of one service. Also shows how a sign-in to it is going, until `gone` is aborted. */
export function connectorRow(entry: CatalogEntry, readAgain: () => Promise<void>, gone: AbortSignal) {
  const { provider } = entry;
  const title = h('h3');
  const list = h('ul.panel-rows');
  const note = h('p.connector-note', { role: 'status' });
  const connect = actionButton('primary', '', () =>
    signInAt(provider).attemptId ? checkSignInAt(provider) : signIn(),
  );
  const cancel = actionButton(
    '',
    () => t('cancel'),
    () => cancelSignInAt(provider),
  );
  const paste = button('', () => t('paste_token'), openTokenForm);
  const actions = h('.connector-actions', { dataset: { writeRow: '' } }, connect, cancel, paste);
  const node = h('.connector-row', { tabIndex: -1 }, title, list, actions, note);
  const accounts = rowsById<ConnectionInstance>(list, (account) => accountRow(account, readAgain), node);

  async function signIn() {
    const input = entry.oauth_input ? await askInput(entry, gone) : '';
    if (entry.oauth_input && !input) return;
    await startSignInAt(provider, entryName(entry), input);
  }

  function openTokenForm() {
    forgetOutcome(provider);
    focusFirstField(
      node.querySelector('.token-form') ?? node.appendChild(tokenForm(entry, paste, readAgain)),
    );
  }

  function showSignIn() {
    const { attemptId, isStarting, words, isBad } = signInAt(provider);
    const cancelHadFocus = cancel === document.activeElement;
    localize(connect, () => t(isStarting ? 'working' : attemptId ? 'request_check_now' : 'connect'));
    connect.hidden = !attemptId && (provider === 'mcp' || !canSignIn(entry));
    cancel.hidden = !attemptId;
    if (cancelHadFocus && cancel.hidden) connect.focus();
    localize(note, () => words?.() ?? '');
    note.classList.toggle('bad', Boolean(isBad));
  }

  function show(latest: CatalogEntry) {
    entry = latest;
    const { length: n } = entry.instances;
    const count = () => t(n === 1 ? 'connected_count_one' : 'connected_count', { n });
    fill(title, n > 0 && iconLabel('check', count, 'ok')).hidden = !n;
    accounts.show(entry.instances);
    paste.hidden = provider === 'mcp' || !takesToken(entry);
    showSignIn();
  }

  forgetOutcome(provider);
  gone.addEventListener('abort', onSignIns(showSignIn));
  return { node, show };
}

async function askInput(entry: CatalogEntry, signal: AbortSignal) {
  const { label, field, placeholder } = entry.oauth_input ?? {};
  const title = label || field || entryName(entry);
  const answer = await askLine({ title, placeholder, ok: () => t('connect'), signal });
  return answer?.trim() ?? '';
}
