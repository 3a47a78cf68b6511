// Contacts: people to send contracts to. Changing a contact changes no contract.
import { route } from '../../../../shared/platform-path.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import { endCopies } from '../../../controls/working-copy.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { rowsAnew } from '../../../shared/long-list.ts';
import { isEmail } from '../../../shared/mailbox.ts';
import { button, field, h, livePart } from '../../kits/making/index.ts';
import { searchInput } from '../../host/index.ts';
import { errorWords, problem } from '../errors.ts';
import { errNote, loading, textInput, type View } from '../parts.ts';
import type { LibraryItem } from '../records.ts';
import { readingOf } from '../reading.ts';
import type { Shell } from '../shell.ts';
import { t } from '../words.ts';
import { confirmDelete } from './library-box.ts';

const addressOf = ({ payload }: LibraryItem) => (typeof payload.email === 'string' ? payload.email : '');

export function contactsView(shell: Shell): View {
  const { api, ctx } = shell;
  const { wid } = shell.state;
  const { state, read: load } = readingOf(
    shell,
    () => api.library(wid, 'contact'),
    () => list.update(),
  );

  const search = searchInput(t('Search by name or email'));
  search.oninput = () => list.update();
  const shown = () =>
    state.answer?.filter((one) =>
      `${one.name} ${addressOf(one)}`.toLowerCase().includes(search.value.toLowerCase()),
    );

  const remove = async (contact: LibraryItem) => {
    if (!(await confirmDelete(shell))) return;
    await shell.attempt(async () => {
      await api.deleteFromLibrary(wid, 'contact', contact);
      endCopies(ctx.host.copyOf('contact', contact.id));
      await load();
    });
  };
  const rows = rowsAnew<LibraryItem>(
    () => h('ul.ct-lines'),
    (contact) =>
      h(
        'li',
        h(
          '.ns-grow',
          h('b', { dir: 'auto', 'data-row-name': '' }, contact.name),
          h('.ns-faint', h('bdi', addressOf(contact))),
        ),
        shell.canEdit() && [
          button('', () => edit(contact), { icon: 'edit', title: t('Edit'), small: true }),
          button(t('Delete'), () => remove(contact), { small: true }),
        ],
      ),
  );
  const list = livePart(
    'ns-stack',
    () => [shown(), String(state.failure ?? ''), shell.canEdit()],
    () => {
      if (state.failure) return errNote(state.failure, load);
      const found = shown();
      if (!found) return loading();
      if (!found.length) return h('p.empty', t('No contacts to display'));
      return rows(found, search.value);
    },
  );

  /** Opens the form for a contact, or for a new one. If saving fails, the form stays open. */
  function edit(contact?: LibraryItem) {
    const name = textInput(contact?.name ?? '', () => {}, { maxLength: 120 });
    const email = textInput(contact ? addressOf(contact) : '', () => {}, {
      type: 'email',
      dir: 'ltr',
      maxLength: 254,
    });
    const why = h('p.failure', { role: 'alert' });
    async function save() {
      const payload = { name: name.value.trim(), email: email.value.trim() };
      why.textContent = '';
      if (!payload.name) {
        why.textContent = errorWords(problem('contact_name_required'));
        return name.focus();
      }
      if (!isEmail(payload.email)) {
        why.textContent = t('Enter a valid email address.');
        return email.focus();
      }
      try {
        if (contact)
          await api.changeContact(wid, contact.id, {
            name: payload.name,
            payload,
            revision: contact.revision,
          });
        else await api.addToLibrary(wid, 'contact', payload.name, payload);
      } catch (reason) {
        sayFailed(why, reason, errorWords(reason));
        return;
      }
      dialog.close();
      await load();
    }
    const submit = h('button.primary', { type: 'submit' }, t('Save'));
    const dialog = ctx.host.dialog({
      title: t(contact ? 'Contacts' : 'New contact'),
      body: [field(t('Full name'), name), field(t('Email address'), email), why],
      actions: [button(t('Cancel'), () => dialog.close(), { kind: 'plain' }), submit],
      onSubmit: () => whileBusy(submit, save),
      keeps: {
        ...ctx.host.copyOf(
          'contact',
          contact?.id,
          route`/api/contracts/workspaces/${wid}/assets/contact#${contact?.id}`,
        ),
        fields: { name, email },
      },
    });
  }

  void load();
  return {
    node: h(
      '.ns-stack',
      h(
        '.ns-row',
        h('h3.ns-grow', t('Contacts')),
        shell.canEdit() && button(t('New contact'), () => edit(), { kind: 'primary', icon: 'plus' }),
      ),
      search,
      list.node,
    ),
  };
}
