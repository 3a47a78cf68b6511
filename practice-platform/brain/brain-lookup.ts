// Finds the Business Brain (a library of notebooks) that a call refers to, and the notebook or source in it.
import type { Accounts } from '../accounts/accounts.ts';
import { Refusal, type Call } from '../server/routes.ts';
import type { Brains } from './brains.ts';
import type { AccessEntry, Notebook, Source } from './records.ts';

export type BrainLookup = ReturnType<typeof brainLookup>;

export function brainLookup({ accountOf }: Accounts, brains: Brains) {
  /** The owner's own brain, or the shared one. Any other scope is refused. */
  function brainOf(call: Call) {
    const own = `user_brain:${accountOf(call).id}`;
    const scope = call.headers['x-app-id']?.toString();
    if (!scope) throw new Refusal(400, 'X-App-Id is missing');
    if (scope !== own && scope !== 'global_brain')
      throw new Refusal(403, 'This brain belongs to somebody else');
    return brains.brainOf(scope);
  }

  function notebookOf(call: Call, wanted: unknown = call.ids.notebook): Notebook {
    const notebook = brainOf(call).notebooks.find(({ id }) => id === wanted);
    if (!notebook) throw new Refusal(404, 'Notebook not found');
    return notebook;
  }

  function sourceIn({ sources }: Notebook, wanted: unknown): Source {
    const source = sources.find(({ id }) => id === wanted);
    if (!source) throw new Refusal(404, 'Source not found');
    return source;
  }

  const sourceOf = (call: Call) => sourceIn(notebookOf(call), call.ids.document);

  /** Finds a source and its notebook, for routes that name only the source. */
  function placeOfSource(call: Call) {
    const notebook = brainOf(call).notebooks.find(({ sources }) =>
      sources.some(({ id }) => id === call.ids.document),
    );
    if (!notebook) throw new Refusal(404, 'Source not found');
    return { notebook, source: sourceIn(notebook, call.ids.document) };
  }

  function noteAccess(call: Call, notebook: Notebook, action: string, more: Partial<AccessEntry> = {}) {
    brainOf(call).access.unshift({
      actor_type: 'user',
      actor_label: accountOf(call).name,
      action,
      notebook_id: notebook.id,
      notebook_title: notebook.title,
      created_at: new Date().toISOString().slice(0, -1),
      ...more,
    });
  }

  return { accountOf, brainOf, notebookOf, sourceIn, sourceOf, placeOfSource, noteAccess };
}
