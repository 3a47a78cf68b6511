// The key of the owner's own provider account. It lives in its field and in the one request, and nowhere else.
import { h } from '../host/index.ts';
import { field, input } from '../kits/making/index.ts';
import type { Library } from './library.ts';
import { A, failureWords } from './words.ts';

const SHORTEST_KEY = 10;

/** Resolves once a key was taken or the owner gave up. Answers whether it was taken. */
export async function askForKey({ ctx, routes }: Library): Promise<boolean> {
  let problem = '';
  while (ctx.alive) {
    const key = input({ type: 'password', autocomplete: 'off', minLength: SHORTEST_KEY, dir: 'ltr' });
    const body = h(
      '.ns-stack',
      h('p.muted', A('avatarCopy.connectionHelp')),
      field(A('avatarCopy.key'), key),
      problem && h('p.failure', { role: 'alert' }, problem),
    );
    const typed = await ctx.dialog<string | null>(A('avatarCopy.connection'), body, [
      { label: A('avatarCopy.close'), value: null },
      { label: A('avatarCopy.connect'), value: () => key.value, kind: 'primary' },
    ]);
    if (typed === null) return false;
    if (typed.length < SHORTEST_KEY) {
      problem = A('avatarCopy.connection_invalid');
      continue;
    }
    try {
      await routes.connect(typed);
      return true;
    } catch (failure) {
      problem = failureWords(failure);
    }
  }
  return false;
}
