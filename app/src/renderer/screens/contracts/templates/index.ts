// The templates of a workspace: how they are used, revised, compared and published.
import { firstRows, grownList } from '../../../shared/long-list.ts';
import { joined } from '../../../words/figures.ts';
import { button, h, livePart } from '../../kits/making/index.ts';
import { openEditor } from '../editor/opening.ts';
import { copyLine } from '../copy-line.ts';
import { check, errNote, keptSection, loading, muted, type View } from '../parts.ts';
import type { Template } from '../records.ts';
import { shellForView, type Shell } from '../shell.ts';
import { t } from '../words.ts';
import { bulkWizard } from './bulk.ts';
import { intakeForm } from './intake.ts';
import { versionsView } from './versions.ts';
import { liveRows } from '../../../shared/rows-by-id.ts';
import { searchInput } from '../../host/index.ts';

export function templatesView(shell: Shell): View {
  const { state, ctx } = shell;
  const search = searchInput(t('Search templates'), { value: state.templateSearch });
  search.oninput = () => {
    state.templateSearch = search.value;
    update();
  };
  const archived = check(state.templateArchived, t('Archived templates'), (on) => {
    state.templateArchived = on;
    void shell.reload();
  });

  const trouble = livePart(
    '',
    () => [state.loading, state.listError ? String(state.listError) : ''],
    () => [state.loading && loading(), !!state.listError && errNote(state.listError, shell.reload)],
  );

  function shown(): Template[] {
    const needle = state.templateSearch.trim().toLocaleLowerCase(ctx.lang);
    const { compare } = new Intl.Collator(ctx.lang);
    return state.templates
      .filter(({ name }) => name.toLocaleLowerCase(ctx.lang).includes(needle))
      .sort((one, other) => compare(one.name, other.name));
  }
  const grid = h('.ct-templates');
  const rows = liveRows<Template>(grid, ({ id }) => templateCard(shell, id), search);
  const cards = grownList(grid, rows.show, firstRows(8));

  const empty = livePart(
    '',
    () => [state.loading, !!state.listError, shown().length > 0, !!state.templateSearch],
    () => {
      if (state.loading || state.listError || shown().length) return null;
      if (!state.templateSearch)
        return h(
          'p.empty',
          t('Open a contract and save it as a template to reuse its fields and signing order.'),
        );
      const clear = () => {
        state.templateSearch = search.value = '';
        update();
        search.focus();
      };
      return h(
        '.empty',
        h('strong', t('No matching templates')),
        button(t('Clear search'), clear, { kind: 'plain', small: true }),
      );
    },
  );

  function update() {
    trouble.update();
    cards.show(shown());
    empty.update();
  }
  return {
    node: h(
      '.ns-stack',
      h('.ct-search', { 'data-passing': '' }, search, archived),
      trouble.node,
      grid,
      empty.node,
    ),
    update,
  };
}

function templateCard(screen: Shell, id: string) {
  let latest = screen.state.templates.find((one) => one.id === id)!;
  const { shell } = shellForView(screen, () => latest.name);
  const { api } = shell;
  const template = () => latest;

  const archive = () =>
    shell.attempt(async () => {
      await api.archiveTemplate(id, !latest.archived);
      await shell.reload();
    });

  const head = livePart(
    'ns-stack',
    () => [
      latest.name,
      latest.archived,
      latest.spec.recipients.length,
      latest.spec.documents.length,
      shell.canEdit(),
    ],
    () => {
      const { name, archived, spec } = latest;
      const count = joined(
        t('roles', { n: spec.recipients.length }),
        t('documents', { n: spec.documents.length }),
      );
      return [
        h('div', h('h3', { dir: 'auto', 'data-row-name': '' }, name), h('.ns-faint', count)),
        h(
          '.ns-row',
          button(t('Use template'), () => openEditor(shell, { mode: 'template', template: latest }), {
            kind: 'primary',
            disabled: !shell.canEdit() || archived,
          }),
          shell.canEdit() &&
            button(t(archived ? 'Restore from archive' : 'Archive'), archive, { kind: 'plain' }),
        ),
      ];
    },
  );

  const inventory = keptSection(shell.state, `${id} inventory`, t("What's in this template?"), (body) =>
    showInventory(shell, template(), body),
  );
  const versions = versionsView(shell, template);
  const intake = livePart(
    '',
    () => shell.canAdmin() && !latest.archived,
    () =>
      shell.canAdmin() && !latest.archived
        ? keptSection(shell.state, `${id} intake`, t('Public signing link'), (body) =>
            intakeForm(shell, template, body),
          )
        : null,
  );
  const bulk = keptSection(shell.state, `${id} bulk`, t('Contracts from a customer spreadsheet'), (body) =>
    body.append(bulkWizard(shell, template)),
  );
  return {
    row: h(
      'article.ns-card.ns-stack',
      head.node,
      h('.ct-sections', inventory, versions.node, intake.node, bulk),
    ),
    update(item: Template) {
      latest = item;
      head.update();
      versions.update();
      intake.update();
    },
  };
}

async function showInventory(shell: Shell, { id, spec }: Template, body: HTMLElement) {
  const { revision, fields, roles, documents, option_lists, usage } = await shell.api.inventory(id);
  const counts = [
    `${t('Revision')}: ${revision}`,
    `${t('Fields')}: ${fields}`,
    `${t('Recipients')}: ${roles}`,
  ];
  body.append(
    h('p', counts.join(' · ')),
    copyLine(spec) || '',
    h(
      'ul.ct-lines',
      documents.map((file) =>
        h(
          'li',
          button(
            h('bdi', { 'data-row-name': '' }, file.name),
            () => shell.save(shell.api.paths.source(file.id), file.name),
            {
              small: true,
            },
          ),
          h('span.ns-faint', t('pages', { n: file.pages })),
        ),
      ),
    ),
    ...(option_lists ? [h('p', `${t('Option lists')}: ${option_lists}`)] : []),
    muted(
      t(
        'Contracts with recorded origins in this template, up to the latest 100. Older contracts without origin records are not counted.',
      ),
    ),
    h(
      'ul.ct-lines',
      usage.map((one) =>
        h(
          'li',
          button(h('bdi', { 'data-row-name': '' }, one.title), () => shell.openDetail(one.id), {
            small: true,
          }),
          h('span.ns-faint', `${t('Revision')} ${one.revision}`),
        ),
      ),
    ),
  );
}
