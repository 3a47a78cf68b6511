// The clause library: reusable wording with its revisions. Documents made with a clause don't change with it.
import { route } from '../../../../shared/platform-path.ts';
import { keepFields } from '../../../controls/kept-fields.ts';
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { rowsAnew } from '../../../shared/long-list.ts';
import { isAsSent } from '../../../shared/unanswered.ts';
import { button, field, fill, h, livePart, textarea, toast } from '../../kits/making/index.ts';
import { searchInput } from '../../host/index.ts';
import { check, errNote, muted, textInput, type View } from '../parts.ts';
import { readingOf } from '../reading.ts';
import type { Clause } from '../routes.ts';
import type { Shell } from '../shell.ts';
import { t } from '../words.ts';

const newClause = (): Clause => ({
  id: '',
  title: '',
  category: '',
  content: '',
  revision: 0,
  archived: false,
});

export function clausesView(shell: Shell): View {
  const { api, ctx } = shell;
  const { wid } = shell.state;
  const beginOpening = ctx.newest();
  const form = h('div');
  let isArchive = false;
  const { state, read: load } = readingOf(
    shell,
    () => api.clauses(wid, isArchive),
    () => list.update(),
  );

  const search = searchInput(t('Search'));
  search.oninput = () => list.update();
  const shown = () =>
    (state.answer ?? []).filter(({ title, category, content }) =>
      `${title} ${category} ${content}`.toLowerCase().includes(search.value.toLowerCase()),
    );
  const cards = rowsAnew<Clause>(
    () => h('.ns-stack'),
    (clause) =>
      h(
        '.ns-card.ns-stack',
        { 'data-named-row': '' },
        h(
          'div',
          h('b', { dir: 'auto', 'data-row-name': '' }, clause.title),
          h('span.muted', ' · ', h('bdi', clause.category), ` · ${t('Revision')} ${clause.revision}`),
        ),
        h('p.ck-lines', { dir: 'auto' }, clause.content),
        h(
          'div',
          button(t('Open and revisions'), () => open(clause), { kind: 'plain', small: true }),
        ),
      ),
  );
  const list = livePart(
    'ns-stack',
    () => [shown(), String(state.failure ?? '')],
    () => [!!state.failure && errNote(state.failure, load), cards(shown(), search.value)],
  );

  async function open(clause: Clause) {
    const isWanted = beginOpening();
    const versions = clause.id ? await api.clauseVersions(wid, clause.id).catch(() => []) : [];
    if (isWanted()) showForm({ ...clause }, versions);
  }
  function close() {
    beginOpening();
    fill(form);
  }

  function showForm(clause: Clause, versions: Clause[]) {
    const readOnly = !shell.canEdit();
    const title = textInput(clause.title, (value) => (clause.title = value), { maxLength: 200, readOnly });
    const category = textInput(clause.category, (value) => (clause.category = value), {
      maxLength: 120,
      readOnly,
    });
    const content = textarea({ rows: 8, maxLength: 30_000, value: clause.content, readOnly });
    content.oninput = () => (clause.content = content.value);

    async function save() {
      if (!clause.title.trim() || !clause.content.trim())
        return toast(t('Complete all required fields.'), 'error');
      await kept.save(() =>
        shell.attempt(async () => {
          const sent = { ...clause };
          await api.saveClause(wid, sent);
          const isTypedOn = !isAsSent(clause, sent);
          if (own.isConnected && !isTypedOn) fill(form); // another clause may have been opened meanwhile
          await load();
          if (!own.isConnected || !isTypedOn) return;
          const { id, revision, title: name, category: kind, content: text } = sent;
          const saved = state.answer?.find((one) => one.id === id && one.revision > revision);
          // The owner has typed during the save. If the latest revision is the one just saved, the form stays open, and
          // its next save builds on that revision.
          if (saved && isAsSent(saved, { title: name, category: kind, content: text }))
            clause.revision = saved.revision;
          else fill(form);
        }),
      );
    }
    function take({ title: name, category: kind, content: text }: Clause) {
      Object.assign(clause, { title: name, category: kind, content: text });
      title.value = name;
      category.value = kind;
      content.value = text;
      title.focus();
    }
    const archived = check(clause.archived, t('Archive (place)'), (on) => (clause.archived = on), {
      disabled: readOnly,
    });
    const own = h(
      '.ns-card.ns-stack',
      field(t('Clause title'), title),
      field(t('Category'), category),
      field(t('Content'), content),
      archived,
      h(
        '.ns-row',
        !readOnly && button(t('Save new revision'), save, { kind: 'primary' }),
        button(t('Close'), close, { kind: 'plain' }),
      ),
      versions.map((version) =>
        h(
          'details.ct-fold',
          h('summary', `${t('Revision')} ${version.revision}`),
          h('p.ck-lines', { dir: 'auto' }, version.content),
          !readOnly &&
            button(t('Load for editing before saving'), () => take(version), {
              kind: 'plain',
              small: true,
            }),
        ),
      ),
    );
    const kept = keepFields(own, {
      ...ctx.host.copyOf(
        'clause',
        clause.id,
        route`/api/contracts/workspaces/${wid}/clauses/${clause.id}/versions`,
      ),
      fields: { title, category, content, archived: archived.querySelector('input')! },
    });
    own.prepend(earlierChangesNote(kept, kept.fill) ?? '');
    fill(form, own);
    title.focus();
  }

  void load();
  return {
    node: h(
      '.ns-stack',
      h(
        '.ns-row',
        h('h3.ns-grow', t('Clause library')),
        shell.canEdit() &&
          button(t('New clause'), () => open(newClause()), { kind: 'primary', icon: 'plus' }),
      ),
      muted(t('Reusable wording with revision history. Library changes do not alter existing documents.')),
      h(
        '.ct-search',
        { 'data-passing': '' },
        search,
        check(false, t('Archive (place)'), (on) => {
          isArchive = on;
          close();
          void load();
        }),
      ),
      form,
      list.node,
    ),
  };
}
