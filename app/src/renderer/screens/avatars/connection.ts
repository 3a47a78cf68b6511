// Asks for the API key of the owner's account at the avatar provider, the outside service that makes faces and voices.
// The key is only in the field and in one request, never stored.
import { whileLocked } from '../../controls/locked-form.ts';
import { sayFailed } from '../../controls/failure-lines.ts';
import { h } from '../host/index.ts';
import { button, field, input } from '../kits/making/index.ts';
import type { Library } from './library.ts';
import { failureWords, t } from './words.ts';

const SHORTEST_KEY = 10;

/** Resolves to true once the platform has accepted the owner's API key, and to false if the owner gives up. */
export async function askForKey({ ctx, routes }: Library): Promise<boolean> {
  const key = input({ type: 'password', autocomplete: 'off', minLength: SHORTEST_KEY, dir: 'ltr' });
  const problem = h('p.failure', { role: 'alert', hidden: true });
  let isTaken = false;
  let attempt: Promise<void> | undefined;

  function tell(text: string, failure?: unknown) {
    sayFailed(problem, failure, text);
    problem.hidden = !text;
  }
  async function connect() {
    tell('');
    try {
      if (key.value.length < SHORTEST_KEY) throw new Error('connection_invalid');
      await routes.connect(key.value);
      isTaken = true;
      dialog.close();
    } catch (failure) {
      key.value = '';
      key.focus();
      tell(failureWords(failure), failure);
    }
  }
  const confirm = button(t('a:avatarCopy.connect'), () => (attempt = whileLocked(dialog.node, connect)), {
    kind: 'primary',
  });
  const dialog = ctx.host.dialog({
    title: t('a:avatarCopy.connection'),
    body: h(
      '.ns-stack',
      h('p.muted', t('a:avatarCopy.connectionHelp')),
      field(t('ck_api_key'), key),
      problem,
    ),
    actions: [button(t('close'), () => dialog.close(), { kind: 'plain' }), confirm],
    onSubmit() {
      confirm.click();
      return attempt; // the key can't be changed until the platform has accepted or refused it
    },
  });
  await dialog.closed;
  await attempt; // closing the dialog doesn't cancel the request
  return isTaken && ctx.alive;
}
