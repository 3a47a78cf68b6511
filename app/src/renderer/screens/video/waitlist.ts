// The waiting list, for owners who have no access yet.
import { keepFields } from '../../controls/kept-fields.ts';
import { isEmail } from '../../shared/mailbox.ts';
import { button, field, fill, h, input, refusalOf, type MakingContext } from '../kits/making/index.ts';
import { videoRoutes } from './routes.ts';
import { t } from './words.ts';

export function waitlist(ctx: MakingContext, hasAsked: boolean): HTMLElement {
  const routes = videoRoutes(ctx);
  const card = h('section.vd-card-alone.ns-stack');
  const name = input({ maxLength: 160, placeholder: t('w:videoStudio.waitlist.namePlaceholder') });
  const email = input({
    type: 'email',
    dir: 'ltr',
    placeholder: t('w:videoStudio.waitlist.emailPlaceholder'),
  });
  const failure = h('p.failure', { role: 'alert' });

  async function join() {
    const address = email.value.trim();
    failure.textContent = '';
    if (!isEmail(address)) {
      failure.textContent = t('w:videoStudio.waitlist.invalidEmail');
      return;
    }
    await kept.save(() => ask(address));
  }
  async function ask(address: string) {
    try {
      await routes.join(address, name.value.trim());
      if (ctx.alive) paint(true);
      return true;
    } catch (refused) {
      const { code, data } = refusalOf(refused);
      const isInvalid = [code, data.detail].includes('invalid_email');
      failure.textContent = t(
        isInvalid ? 'w:videoStudio.waitlist.invalidEmail' : 'w:videoStudio.waitlist.error',
      );
      return false;
    }
  }

  function paint(isJoined: boolean) {
    fill(
      card,
      h('p.ns-faint', t('w:videoStudio.waitlist.eyebrow')),
      h('h3', t(isJoined ? 'w:videoStudio.waitlist.successTitle' : 'w:videoStudio.waitlist.title')),
      h('p.muted', t(isJoined ? 'w:videoStudio.waitlist.successBody' : 'w:videoStudio.waitlist.body')),
      isJoined
        ? h('p.ck-ok', { role: 'status' }, t('w:videoStudio.waitlist.registered'))
        : [
            h('.vd-pair', field(t('w:videoStudio.waitlist.nameLabel'), name), field(t('email'), email)),
            failure,
            h('.ns-row', button(t('w:videoStudio.waitlist.cta'), join, { kind: 'primary' })),
            h('p.ns-faint', t('w:videoStudio.waitlist.privacy')),
          ],
    );
  }
  paint(hasAsked);
  const kept = keepFields(card, { ...ctx.host.copyOf('waitlist'), fields: { name, email } });
  ctx.onLeave(kept.leave);
  void routes.owner().then(
    (owner) => {
      kept.mergeRecord({ name: owner.name, email: owner.email });
      email.value = owner.email || email.value;
      email.readOnly = !!owner.email;
    },
    () => {}, // without these values, the owner fills in the form
  );
  return card;
}
