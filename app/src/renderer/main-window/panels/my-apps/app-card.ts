import { route } from '../../../../shared/platform-path.ts';
import type { AppRecord } from '../../../../shared/records/panel.ts';
import { iconEl } from '../../../look/icons.ts';
import { $, button } from '../../../shared/element.ts';
import { fill, h, type Child } from '../../../shared/h.ts';
import { localize, nameControl } from '../../../shared/localized-nodes.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import type { WordKey } from '../../../words/lookup.ts';
import { relTime } from '../../../words/relative-time.ts';
import { boxDraft, editBox } from '../../chat/composer/index.ts';
import { closeWorkspace } from '../../ground/layout/index.ts';
import { changedAt, publicAddress } from './app-rules.ts';
import { appIsPublished } from './published.ts';
import { t } from './words.ts';

/** Runs `work` with the control busy. A failure is shown in the panel. */
export type CardAction = (control: HTMLElement, work: () => Promise<unknown>, fallback?: WordKey) => unknown;

interface Surroundings {
  appDomain: string;
  act: CardAction;
  watchPicture(area: HTMLElement, appId: string): void;
}

export type AppCard = ReturnType<typeof appCard>;

export async function openPage(path: string) {
  if (!(await qv2.openAuthed(path))) throw new Error('not_opened');
}

export function appCard(app: AppRecord, { appDomain, act, watchPicture }: Surroundings) {
  const name = app.name?.trim() || app.id;
  const about = app.tagline || app.description;
  const isPublished = appIsPublished(app);
  const previewPath = route`/apps/${app.id}/preview`;

  function pageButton(className: string, path: string, ...content: Child[]) {
    const made = h('button', { type: 'button', class: className }, content);
    made.onclick = () => act(made, () => openPage(path));
    return made;
  }

  const picture = pageButton(
    'app-picture',
    previewPath,
    iconEl('grid', 24),
    h('bdi', name),
    h('span.app-picture-label', () => t('myApps.preview')),
  );
  localize(picture, () => `${t('myApps.preview')}: ${name}`, 'ariaLabel');
  if (app.thumbnail) watchPicture(picture, app.id);

  const address = isPublished && publicAddress(app, appDomain);
  const link = address ? addressLine(address, act) : undefined;
  const sharer = inOwnDirection(app.shared_by_name || app.shared_by_email || '');
  const node = h(
    'li.app-card',
    { ariaLabel: name, dataset: { card: app.id } },
    picture,
    h(
      '.app-facts',
      h('h3', iconEl('grid', 14), h('bdi', name)),
      h('p.app-about', { dir: 'auto', dataset: { tip: about || undefined } }, about || '\u00a0'),
      h(
        'p.app-state',
        h('span.state-tag', { class: isPublished && 'good' }, () =>
          t(isPublished ? 'publish.published' : 'publish.notPublished'),
        ),
        () => relTime(changedAt(app)),
      ),
      isPublished &&
        h('.app-address', link?.nodes ?? pageButton('ghost app-link', route`/p/${app.id}`, () => t('open'))),
      app.access_role === 'shared' && h('p.app-sharer', () => t('myApps.sharedBy', { name: sharer })),
    ),
    h(
      '.app-actions',
      pageButton('', route`/apps/${app.id}/editor`, () => t('open_studio')),
      pageButton('', previewPath, () => t('myApps.preview')),
      button(
        'ghost',
        () => t('ask_agent_about_app'),
        () => askAgentAbout(name),
      ),
    ),
  );
  return { app, node, forgetCopied: () => link?.showCopied(false) };
}

function addressLine(address: string, act: CardAction) {
  const shown = address.replace(/^https?:\/\//i, '').replace(/\/$/, '');
  const open = h('button.ghost.app-link', { type: 'button', dir: 'ltr' }, h('span', shown));
  const copy = h('button.ghost.tiny-btn', { type: 'button', ariaLive: 'polite' });
  let isCopied: boolean | undefined;

  function showCopied(next: boolean) {
    if (isCopied === next) return;
    isCopied = next;
    fill(copy, iconEl(next ? 'check' : 'copy', 14), next && (() => t('copied')));
    nameControl(copy, () => t(next ? 'copied' : 'copy'));
  }

  async function openOutside() {
    if (!(await qv2.openExternal(address)).ok) throw new Error('not_opened');
  }

  open.onclick = () => act(open, openOutside, 'link_not_opened');
  copy.onclick = () => act(copy, () => qv2.copyText(address).then(showCopied));
  showCopied(false);
  return { nodes: [open, copy], showCopied };
}

/** Prepares a message about the app, unless the message box already contains text. */
function askAgentAbout(name: string) {
  closeWorkspace();
  if (!boxDraft().text.trim()) editBox({ text: `${t('app_prompt_prefix')} "${name}": ` });
  $('input').focus();
}
