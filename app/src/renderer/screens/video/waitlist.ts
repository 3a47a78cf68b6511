// For who isn't invited yet.
import { button, field, fill, h, input, refusalOf, type MakingContext } from '../kits/making/index.ts';
import { videoRoutes } from './routes.ts';
import { W } from './words.ts';

/** With a dot in the domain, and neither blanks nor a second "@". */
export const isEmail = (text: string) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);

export function waitlist(ctx: MakingContext, hasAsked: boolean): HTMLElement {
  const routes = videoRoutes(ctx);
  const card = h('section.vd-card-alone.ns-stack');
  const name = input({ maxLength: 160, placeholder: W('videoStudio.waitlist.namePlaceholder') });
  const email = input({ type: 'email', dir: 'ltr', placeholder: W('videoStudio.waitlist.emailPlaceholder') });
  const failure = h('p.failure', { role: 'alert' });

  async function join() {
    const address = email.value.trim();
    failure.textContent = '';
    if (!isEmail(address)) {
      failure.textContent = W('videoStudio.waitlist.invalidEmail');
      return;
    }
    try {
      await routes.join(address, name.value.trim());
      if (ctx.alive) paint(true);
    } catch (refused) {
      const { code, data } = refusalOf(refused);
      const isInvalid = [code, data.detail].includes('invalid_email');
      failure.textContent = W(isInvalid ? 'videoStudio.waitlist.invalidEmail' : 'videoStudio.waitlist.error');
    }
  }

  function paint(isJoined: boolean) {
    fill(
      card,
      h('p.ns-faint', W('videoStudio.waitlist.eyebrow')),
      h('h3', W(isJoined ? 'videoStudio.waitlist.successTitle' : 'videoStudio.waitlist.title')),
      h('p.muted', W(isJoined ? 'videoStudio.waitlist.successBody' : 'videoStudio.waitlist.body')),
      isJoined
        ? h('p.ck-ok', { role: 'status' }, W('videoStudio.waitlist.registered'))
        : [
            h(
              '.vd-pair',
              field(W('videoStudio.waitlist.nameLabel'), name),
              field(W('videoStudio.waitlist.emailLabel'), email),
            ),
            failure,
            h('.ns-row', button(W('videoStudio.waitlist.cta'), join, { kind: 'primary' })),
            h('p.ns-faint', W('videoStudio.waitlist.privacy')),
          ],
    );
  }
  paint(hasAsked);
  void routes.owner().then(
    (owner) => {
      name.value ||= owner.name;
      email.value ||= owner.email;
      email.readOnly = !!owner.email;
    },
    () => {}, // the owner fills it
  );
  return card;
}
