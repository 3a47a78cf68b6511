import { keepFields } from '../../../controls/kept-fields.ts';
import { isEmail } from '../../../shared/mailbox.ts';
import { joined } from '../../../words/figures.ts';
import { button, fill, h, input, select, toast } from '../../kits/making/index.ts';
import { codeOf, errorWords } from '../errors.ts';
import { errNote, loading, muted, type View } from '../parts.ts';
import { copyInWorkspace } from '../routes.ts';
import { shellForView, type Shell } from '../shell.ts';
import { choicesOf, roleLabel, ROLES } from '../code-names.ts';
import { t } from '../words.ts';

/** The form sends only valid addresses, so "invalid_email" means here that nobody has an account with the address. */
const why = (failure: unknown) =>
  codeOf(failure) === 'invalid_email'
    ? t('This address has no account yet. Ask them to sign up first.')
    : errorWords(failure);

export function teamView(screen: Shell): View {
  /** The name of the member whose access was changed last, for messages about failures. */
  let whose = '';
  const { shell } = shellForView(screen, () => joined(t('Team access'), whose), why);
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
  const change = (email: string, to: string) =>
    shell.attempt(async () => {
      await api.setMember(wid, (whose = email), to);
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
    if (!isEmail(email)) {
      toast(t('Enter a valid email address.'), 'error');
      address.focus();
      return false;
    }
    const isDone = await change(email, role.value);
    if (isDone) address.value = '';
    else if (ctx.alive) address.focus();
    return isDone;
  }
  const adding = h(
    '.ct-inline',
    address,
    role,
    button(t('Add / update access'), () => kept.save(add), { kind: 'primary' }),
  );
  const kept = keepFields(adding, { ...copyInWorkspace(ctx.host, wid, 'member'), fields: { address, role } });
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
