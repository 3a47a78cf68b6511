import { keepFields } from '../../../controls/kept-fields.ts';
import { button, fill, h, input, select, toast } from '../../kits/making/index.ts';
import { validEmail } from '../libraries/valid-email.ts';
import { codeOf } from '../errors.ts';
import { errNote, loading, muted, type View } from '../parts.ts';
import type { Shell } from '../shell.ts';
import { choicesOf, roleLabel, ROLES } from '../tables.ts';
import { t } from '../words.ts';

export function teamView(shell: Shell): View {
  const { api, ctx } = shell;
  const { wid } = shell.state;
  const begin = ctx.newest();
  const members = h('.ns-stack', loading());

  async function load() {
    const isWanted = begin();
    try {
      const found = await api.members(wid);
      if (isWanted()) fill(members, h('ul.ct-lines', found.map(row)));
    } catch (failure) {
      if (isWanted()) fill(members, errNote(failure, load));
    }
  }
  const row = ({ email, role }: { email: string; role: string }) =>
    h(
      'li',
      h(
        'span.ns-grow',
        h('b', h('bdi', { 'data-row-name': '' }, email)),
        ' ',
        h('span.muted', roleLabel(role)),
      ),
      role !== 'owner' && button(t('Remove access'), () => remove(email), { small: true }),
    );
  const change = (email: string, role: string) =>
    shell.attempt(async () => {
      await api.setMember(wid, email, role);
      await load();
    });
  async function remove(email: string) {
    const word = t('Remove access');
    if (await ctx.confirmDo(word, email, word)) await change(email, 'remove');
  }

  const name = t('Email of a team member with an existing account');
  const address = input({
    type: 'email',
    dir: 'ltr',
    placeholder: 'colleague@company.example',
    ariaLabel: name,
    class: 'ns-grow',
  });
  const role = select(choicesOf(ROLES), 'viewer', { ariaLabel: t('Role') });
  async function add() {
    const email = address.value.trim();
    if (!validEmail(email)) {
      toast(t('Enter a valid email address.'), 'error');
      address.focus();
      return false;
    }
    try {
      await api.setMember(wid, email, role.value);
    } catch (failure) {
      // the address is valid, so it's its account that is missing
      if (codeOf(failure) === 'invalid_email') {
        toast(t('This address has no account yet. Ask them to sign up first.'), 'error');
        address.focus();
      } else shell.fail(failure);
      return false;
    }
    address.value = '';
    await load();
    return true;
  }
  const adding = h(
    '.ct-inline',
    address,
    role,
    button(t('Add / update access'), () => kept.save(add), { kind: 'primary' }),
  );
  const kept = keepFields(adding, { ...ctx.host.copyOf(`member of ${wid}`), fields: { address, role } });
  shell.readings.add(load);
  void load();
  return {
    node: h(
      '.ns-stack',
      h('h3', t('Team access')),
      muted(
        t(
          'Admins manage permissions; editors prepare documents; senders authorize sending; viewers have read-only access. The business owner retains all permissions.',
        ),
      ),
      adding,
      members,
    ),
  };
}
