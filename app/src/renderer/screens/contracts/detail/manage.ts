// What the team can do with a contract besides signing: void, archive, copy, track it, and ask about its text.
import { route } from '../../../../shared/platform-path.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import { keepFields } from '../../../controls/kept-fields.ts';
import { badge } from '../../host/index.ts';
import { button, field, h, input, livePart, textarea, toast } from '../../kits/making/index.ts';
import { openEditor } from '../editor/opening.ts';
import { keptSection, muted } from '../parts.ts';
import { withoutPeople, type Contract } from '../records.ts';
import type { Shell } from '../shell.ts';
import { isActive } from '../code-names.ts';
import { t } from '../words.ts';
import { analysisSection } from './analysis.ts';
import { managementSection } from './management.ts';
import { trackingSection } from './tracking.ts';

export function manageSection(shell: Shell, shown: () => Contract) {
  const { api, ctx } = shell;

  const archive = () =>
    shell.attempt(async () => {
      await api.archive(shown().id, !shown().archived);
      await shell.refreshDetail();
    });

  async function copy() {
    const word = t('New contract from this one');
    const text = t(
      'Recipient identities and signatures will not be copied. File content stays unchanged: check for previous customer details and review the fields again.',
    );
    const answer = await ctx.dialog<boolean>(word, muted(text), [
      { label: t('Cancel'), value: false },
      { label: word, value: true, kind: 'primary' },
    ]);
    if (answer) await openEditor(shell, { mode: 'copy', contract: shown() });
  }

  const acts = livePart(
    'ns-row',
    () => [isActive(shown()), shown().archived, shell.canEdit(), shell.canSend()],
    () => [
      isActive(shown()) &&
        shell.canSend() &&
        button(t('Void request'), () => voidContract(shell, shown().id), { kind: 'danger', small: true }),
      shell.canEdit() &&
        button(t(shown().archived ? 'Restore from archive' : 'Archive'), archive, {
          kind: 'plain',
          small: true,
        }),
      shell.canEdit() && button(t('New contract from this one'), copy, { kind: 'plain', small: true }),
    ],
  );

  const name = input({
    maxLength: 200,
    placeholder: t('Template name'),
    ariaLabel: t('Save as a reusable template'),
  });
  async function saveTemplate() {
    const title = name.value.trim();
    if (!title) return name.focus();
    await keptName.save(() =>
      shell.attempt(async () => {
        // the template needs a title of its own, since the contract's title may name the customer
        await api.createTemplate(shell.state.wid, title, { ...withoutPeople(shown().spec), title });
        name.value = '';
        shell.notice(t('Template saved'));
        await shell.reload();
      }),
    );
  }
  const template = livePart('', shell.canEdit, () =>
    shell.canEdit()
      ? h(
          '.ct-inline',
          field(t('Save as a reusable template'), name),
          button(t('Save template'), saveTemplate, { kind: 'plain' }),
        )
      : null,
  );

  const keptName = keepFields(template.node, {
    ...shell.ctx.host.copyOf(
      'contract',
      `${shown().id}/template`,
      route`/api/contracts/envelopes/${shown().id}`,
    ),
    ...{ isRecord: false, fields: { name } },
  });
  const password = passwordSection(shell, shown);
  const management = managementSection(shell, shown);
  const tracking = trackingSection(shell, shown);
  const analysis = analysisSection(shell, shown);
  const node = keptSection(shell.state, `${shown().id} manage`, t('Manage contract'), (body) =>
    body.append(
      acts.node,
      password.node,
      management.node,
      tracking,
      ...(shell.canEdit() ? [analysis] : []),
      template.node,
    ),
  );
  return {
    node,
    update() {
      acts.update();
      password.update();
      management.update();
      template.update();
    },
  };
}

/** Asks for a reason and voids the contract. If that fails, the dialog stays open with what the owner typed. */
function voidContract(shell: Shell, id: string) {
  const reason = textarea({ rows: 3, maxLength: 1000, required: true });
  const why = h('p.failure', { role: 'alert' });
  async function confirm() {
    const text = reason.value.trim();
    why.textContent = text ? '' : t('Enter a reason.');
    if (!text) return reason.focus();
    const isDone = await shell.attempt(() => shell.api.void(id, text));
    if (!isDone) return;
    dialog.close();
    await shell.refreshDetail();
  }
  const submit = h('button.danger', { type: 'submit' }, t('Confirm void'));
  const dialog = shell.ctx.host.dialog({
    title: t('Void request'),
    body: [field(t('Reason · all signing links will be revoked'), reason), why],
    actions: [button(t('Cancel'), () => dialog.close(), { kind: 'plain' }), submit],
    onSubmit: () => whileBusy(submit, confirm),
    keeps: {
      ...shell.ctx.host.copyOf('contract', `${id}/void`, route`/api/contracts/envelopes/${id}`),
      ...{ isRecord: false, fields: { reason } },
    },
  });
}

function passwordSection(shell: Shell, shown: () => Contract) {
  const { api } = shell;
  let state: { configured: boolean; available: boolean } | undefined;
  const box = input({
    type: 'password',
    minLength: 8,
    maxLength: 128,
    autocomplete: 'new-password',
    dir: 'ltr',
  });

  const part = livePart(
    'ns-stack',
    () => [
      state,
      shown().status === 'draft' && shell.canEdit(),
      shown().spec.signing_options?.authentication,
    ],
    () => {
      if (!state) return null;
      const { configured, available } = state;
      if (shown().status !== 'draft' || !shell.canEdit()) {
        const isByLink = shown().spec.signing_options?.authentication === 'link';
        const without = isByLink ? 'Personal link, no email code' : 'This document uses email verification.';
        return h('p', t(configured ? 'This document uses an additional password.' : without));
      }
      return [
        configured && h('div', badge(t('Enabled'), 'ok')),
        !available && muted(t('Additional password setup is currently unavailable.')),
        available &&
          h(
            '.ct-inline',
            field(t('New password'), box),
            button(t('Save password'), save, { kind: 'primary' }),
            configured && button(t('Remove password'), () => set(null), { kind: 'plain' }),
          ),
      ];
    },
  );

  async function save() {
    const text = box.value;
    if (text.length < 8) return toast(t('Choose a password between 8 and 128 characters.'), 'error');
    if (await set(text)) box.value = '';
  }
  const set = (password: string | null) =>
    shell.attempt(async () => {
      await api.setPassword(shown().id, shown().revision, password);
      state = await api.password(shown().id);
      await shell.refreshDetail();
      part.update();
    });

  const node = keptSection(
    shell.state,
    `${shown().id} password`,
    t('Additional document password'),
    async (body) => {
      state = await api.password(shown().id);
      part.update();
      body.replaceChildren(
        muted(
          t(
            'A password protects opening the link. Share it with the recipient through a separate channel. It cannot be changed after sending.',
          ),
        ),
        part.node,
      );
    },
  );
  return { node, update: part.update };
}
