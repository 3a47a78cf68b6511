// The revisions of a template. An earlier revision can be restored as a new one, or compared with the current one.
import { arrow } from '../../../words/figures.ts';
import { button, h, livePart, type Child } from '../../kits/making/index.ts';
import { openEditor } from '../editor/opening.ts';
import { keptSection, muted } from '../parts.ts';
import type { Template } from '../records.ts';
import type { Shell } from '../shell.ts';
import { COMPARE, typeLabel, wordIn } from '../code-names.ts';
import { t } from '../words.ts';
import { compareSpecs, valueText, type Change } from './compare.ts';

export function versionsView(shell: Shell, template: () => Template) {
  const { api } = shell;
  let versions: { revision: number; name: string }[] = [];
  /** For each revision with an open comparison, by its number: the differences from the current revision. */
  const compared = new Map<number, Change[]>();

  const load = async () => {
    versions = await api.versions(template().id);
    list.update();
  };
  const restore = (revision: number) =>
    shell.attempt(async () => {
      await api.updateTemplate(template().id, { revision: template().revision, restore_revision: revision });
      await shell.reload();
    });
  async function compare(revision: number) {
    if (compared.delete(revision)) return list.update();
    await shell.attempt(async () => {
      const older = await api.version(template().id, revision);
      compared.set(revision, compareSpecs(older, { ...template().spec }));
      list.update();
    });
  }

  const list = livePart(
    'ns-stack',
    () => [versions, [...compared], template().revision, template().archived, shell.canEdit()],
    () =>
      versions.map(({ revision, name }) => {
        // after a change, the newest revision may be listed here before the template itself is up to date
        const isEarlier = revision < template().revision;
        const changes = compared.get(revision);
        return h(
          '.ns-card.ns-stack',
          h('h4', `${t('Revision')} ${revision} · `, h('bdi', name)),
          isEarlier &&
            h(
              '.ns-row',
              shell.canEdit() &&
                !template().archived &&
                button(t('Restore as new revision'), () => restore(revision), { kind: 'plain', small: true }),
              button(t('Compare with current revision'), () => compare(revision), {
                kind: 'plain',
                small: true,
              }),
            ),
          changes && comparison(changes),
        );
      }),
  );

  const edit = livePart(
    '',
    () => [shell.canEdit(), template().archived],
    () =>
      button(t('Edit template'), () => openEditor(shell, { mode: 'template-edit', template: template() }), {
        kind: 'plain',
        icon: 'edit',
        small: true,
        disabled: !shell.canEdit() || template().archived,
      }),
  );

  let known = template().revision;
  let isLoaded = false;
  const node = keptSection(
    shell.state,
    `${template().id} versions`,
    t('Edit template and revisions'),
    async (body) => {
      await load();
      isLoaded = true;
      body.append(
        muted(t('Template changes apply to new contracts only. Restoring creates a new revision.')),
        h(
          '.ns-row',
          edit.node,
          button(t('Revision history'), () => shell.attempt(load), {
            kind: 'plain',
            icon: 'refresh',
            small: true,
          }),
        ),
        list.node,
      );
    },
  );
  return {
    node,
    update() {
      edit.update();
      if (known !== template().revision) {
        known = template().revision;
        compared.clear(); // these comparisons were with the previous revision
        if (isLoaded) void shell.attempt(load);
      }
      list.update();
    },
  };
}

const wordOf = (name: string) => wordIn(COMPARE, name) ?? t('Field setting');
const KINDS = { added: 'Added', removed: 'Removed', changed: 'Changed' };

function comparison(changes: Change[]): Child {
  return h(
    '.ct-compare.ns-stack',
    muted(
      t(
        'Compares fields and settings only. This is not legal review or comparison of text inside PDF files.',
      ),
    ),
    !changes.length && h('p', t('No field or setting differences.')),
    changes.map(({ area, kind = 'changed', label, keys, before, after }) =>
      h(
        'div',
        h('b', wordOf(area), label && [': ', h('bdi', label)]),
        ` · ${t(KINDS[kind])}`,
        area === 'documents' && h('p', t('Open and review the new source document.')),
        keys.map((key) => {
          const [old, now] = [before, after].map((item) => valueText(key, item[key], typeLabel));
          const line =
            old === undefined ? t('Changed') : [h('del', { dir: 'auto' }, old), arrow(), h('bdi', now)];
          return h('.ns-faint', `${wordOf(key)}: `, line);
        }),
      ),
    ),
  );
}
