// The header. It shows whether the platform answers and how many agents work, and has a button for the theme. In a
// browser it also has a link back to the site's page of agents.
import { $ } from '../../shared/element.ts';
import { fill, h } from '../../shared/h.ts';
import { storeChoice } from '../../shared/stored-choices.ts';
import { connectionChanged } from '../live-model/board.ts';
import { DEMO, desktop, THEME_KEY } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
import { LOGO } from '../page/logo.ts';
import { applyTheme, readTheme, shownTheme } from '../page/theme.ts';
import { RTL } from '../words/language.ts';
import { t } from '../words/words.ts';

const themeBtn = h('button.ghost.tiny-btn', { type: 'button', onclick: switchTheme });

export function buildHeader({ replay, phone }: { replay(): void; phone: HTMLElement }) {
  document.title = t('docTitle');
  $<HTMLLinkElement>('fav').href = LOGO;
  const label = h('span.lt', t('live'));
  // hidden until it is known whether the platform answers
  const live = h('span.net', { role: 'status', hidden: true }, h('span.dot'), label);
  connectionChanged.add((isLive) => {
    if (live.hidden) live.hidden = false;
    const words = t(isLive ? 'live' : 'reconnecting');
    if (label.textContent === words) return;
    label.textContent = words;
    live.classList.toggle('bad', !isLive);
  });
  fill(
    $('hdr'),
    h('img.logo', { src: LOGO, alt: 'Zevovozo', width: 26, height: 26 }),
    h('h1', t('title')),
    live,
    DEMO &&
      h(
        'span.badge',
        t('demo'),
        h(
          'button.ghost.tiny-btn',
          { type: 'button', title: t('replay'), onclick: replay },
          ico('replay'),
          t('replay'),
        ),
      ),
    h('.totals', { id: 'totals' }),
    h('span.spacer'),
    phone,
    themeBtn,
    !desktop &&
      h(
        'a.back',
        { href: '/agents', 'aria-label': t('back') },
        ico(RTL ? 'arrowR' : 'arrowL'),
        h('span.long', t('back')),
        h('span.short', t('backShort')),
      ),
  );
  paintThemeBtn();
  // follows the theme of the site, which another page of the site may have changed
  const follow = () => readTheme() !== shownTheme() && show(readTheme());
  addEventListener('storage', ({ key }) => (key === THEME_KEY || key === null) && follow());
  addEventListener('focus', follow);
}

function switchTheme() {
  const next = shownTheme() === 'dark' ? 'light' : 'dark';
  storeChoice(THEME_KEY, next);
  show(next);
}

function show(theme: 'light' | 'dark') {
  applyTheme(theme);
  paintThemeBtn();
}

function paintThemeBtn() {
  const isLight = shownTheme() === 'light';
  fill(themeBtn, ico(isLight ? 'moon' : 'sun'));
  themeBtn.title = themeBtn.ariaLabel = t(isLight ? 'themeToDark' : 'themeToLight');
}
