// Draws the parts of a business system that its own record holds: its posts, its phone agent and its audience.
import { iconEl } from '../../../look/icons.ts';
import { h, type ScreenContext } from '../../host/index.ts';
import { copyButton } from '../../kits/account/index.ts';
import type { SiteAddresses } from '../results/addresses.ts';
import type { Product } from '../results/products.ts';
import { plain } from '../text.ts';
import { t } from '../words.ts';
import type { PhoneCalls } from './phone-dialog.ts';
import { audienceText, writtenNumber, type BusinessSystem } from './system.ts';

export function systemViews(ctx: ScreenContext, site: SiteAddresses, phone: PhoneCalls) {
  const copy = (text: string) => copyButton(ctx, text);

  const posts = ({ posts: all }: BusinessSystem) =>
    h(
      'div.core-posts',
      all.map(({ image, caption, network }) =>
        h(
          'article',
          h('header', h('strong', network.charAt(0).toUpperCase() + network.slice(1)), copy(caption)),
          image ? h('img', { alt: '', src: ctx.media(site.path(image)) }) : null,
          h('p', { dir: 'auto', 'data-row-name': '' }, caption),
        ),
      ),
    );

  function call({ id, name, phone: agent, whatsapp }: BusinessSystem, isSmall: boolean) {
    const number = agent?.answers ? agent.number : '';
    const button = (word: string, act: (button: HTMLElement) => unknown) => {
      const made: HTMLElement = h('button', { type: 'button', onclick: () => act(made) }, word);
      return made;
    };
    return h(
      'div.core-call',
      iconEl('phone', 28),
      h('strong', { dir: 'auto' }, agent?.name || t('sysPhone')),
      h('small', { dir: 'auto' }, name),
      agent?.greeting ? h('p', { dir: 'auto' }, plain(agent.greeting)) : null,
      number ? h('bdi', { dir: 'ltr' }, writtenNumber(number)) : null,
      isSmall
        ? null
        : [
            agent?.isReady
              ? [
                  button(t('sysCallMe'), (made) => phone.callMe(id, made)),
                  button(t('callSomeone'), () => phone.dial(id, 'person')),
                ]
              : button(t('numVerify'), () => phone.dial(id, 'number')),
            number ? copy(number) : null,
            whatsapp?.isReady && whatsapp.number
              ? h('p', t('sysWa'), ' ', h('bdi', { dir: 'ltr' }, writtenNumber(whatsapp.number)))
              : null,
          ],
    );
  }

  function audience({ audience: document }: BusinessSystem, isSmall: boolean) {
    if (!document) return h('div');
    const { title, lead, sections } = document;
    return h(
      'div.core-paper',
      h('h3', { dir: 'auto' }, title),
      h('p', { dir: 'auto' }, lead),
      isSmall
        ? sections.slice(0, 4).map(({ heading }) => h('strong', { dir: 'auto' }, heading))
        : [
            copy(audienceText(document)),
            sections.map(({ heading, items }, at) =>
              h(
                'section',
                h('h4', { dir: 'auto' }, `${at + 1}. ${heading}`),
                items.map((item) => h('p', { dir: 'auto' }, h('strong', item.title), ' ', item.text)),
              ),
            ),
          ],
    );
  }

  /** Draws a result from a system's record. Returns undefined for a result that is a file or a page. */
  return ({ type, system }: Product, isSmall: boolean): HTMLElement | undefined => {
    if (!system) return undefined;
    if (type === 'posts') return posts(system);
    if (type === 'call') return call(system, isSmall);
    return type === 'audience' ? audience(system, isSmall) : undefined;
  };
}
