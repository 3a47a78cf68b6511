// The editor: its head, a tab for each group of settings, and the footer with the actions.
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { isFocusLost } from '../../../controls/lost-focus.ts';
import { endMedia } from '../../../shared/end-media.ts';
import { nodesOf } from '../../../shared/h.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { h, repaint } from '../../host/index.ts';
import { button, livePart, tabs, type Child } from '../../kits/making/index.ts';
import { tabKeys, type TabKey } from '../config.ts';
import { watchPreparation } from '../voice/preparation.ts';
import { t, word } from '../words.ts';
import { activityTab } from '../activity/activity-tab.ts';
import { appearanceTab } from './appearance.ts';
import { behaviorTab } from './behavior.ts';
import type { Editor } from './editor.ts';
import { embedTab } from './embed.ts';
import { experienceTab } from './experience.ts';
import { editorFooter } from './footer.ts';
import { interactionsTab } from './interactions.ts';
import { liveTab } from './live.ts';
import type { OpenAvatar } from './open-avatar.ts';
import { reviewTab } from './review.ts';

interface TabView {
  draw(): Child;
  /** Called while the tab is shown, after something outside the tab has changed. */
  update?(): unknown;
}

const tabIcons: Record<TabKey, string> = {
  appearance: 'person',
  behavior: 'mic',
  experience: 'gear',
  interactions: 'list',
  live: 'camera',
  activity: 'mail',
  embed: 'globe',
  review: 'check',
};

const tabLabel = (tab: TabKey): string =>
  ({
    appearance: t('a:avatarCopy.appearance'),
    behavior: t('a:avatarCopy.behavior'),
    experience: t('cr_av_tab_experience'),
    interactions: t('a:interactionCopy.interactions'),
    live: t('a:avatarCopy.live'),
    activity: t('a:interactionCopy.activityTab'),
    embed: t('a:avatarCopy.embed'),
    review: t('a:operationsCopy.review'),
  })[tab];

/** Each opened avatar gets a new view, so that nothing stays that the tabs have loaded for another avatar. */
export function editorView(editor: Editor, openMinutes: () => unknown) {
  const { ctx, open, library } = editor;
  const { memory } = library;
  const own: OpenAvatar = open();
  const preparation = watchPreparation(editor);
  const body = h('fieldset.av-body.ns-stack');
  const drawn = whenDifferent();

  const views: Record<TabKey, TabView> = {
    appearance: appearanceTab(editor, preparation),
    behavior: { draw: () => behaviorTab(editor) },
    experience: { draw: () => experienceTab(editor) },
    interactions: interactionsTab(editor),
    live: { draw: () => liveTab(editor) },
    activity: activityTab(editor),
    embed: { draw: () => embedTab(editor) },
    review: reviewTab(editor),
  };

  const bar = tabs(
    tabKeys.map((key) => ({ key, label: tabLabel(key), icon: tabIcons[key] })),
    (tab) => editor.goTo(tab),
    own.tab,
  );

  function pill() {
    const { avatar } = open();
    const { status, publishedRevision } = avatar.runtime;
    if (editor.isDirty()) return h('span.ns-badge.warn', { role: 'status' }, t('a:operationsCopy.unsaved'));
    const isPublished = !!publishedRevision && publishedRevision === avatar.revision;
    const text = !avatar.id
      ? t('a:operationsCopy.notSaved')
      : !isPublished
        ? t('a:operationsCopy.draftSaved')
        : status === 'active'
          ? t('a:operationsCopy.live')
          : word(`a:avatarCopy.${status}`) || t('a:operationsCopy.draftSaved');
    const tone = isPublished && status === 'active' ? 'ok' : '';
    return h('span.ns-badge', { class: tone, role: 'status' }, text);
  }

  const head = livePart(
    'av-head',
    () => {
      const { avatar, isBusy } = open();
      const { status, publishedRevision } = avatar.runtime;
      return [editor.name(), editor.isDirty(), avatar.id, avatar.revision, status, publishedRevision, isBusy];
    },
    () => [
      h(
        '.ns-grow',
        h('p.ns-faint', t('a:avatarCopy.title')),
        h('h2', { dir: 'auto' }, editor.name() || t('a:avatarCopy.new')),
      ),
      pill(),
      button(t('close'), editor.close, { icon: 'close', disabled: open().isBusy }),
    ],
  );

  const newer = livePart(
    'av-newer',
    () => [open().newer?.revision, open().isBusy],
    () =>
      open().newer &&
      h(
        '.ns-card.ns-stack',
        { role: 'alert' },
        h('strong', t('a:avatarCopy.newerTitle')),
        h('p', t('a:avatarCopy.newerHelp')),
        h(
          '.ns-row',
          button(t('clash_theirs'), editor.takeNewer, { kind: 'plain', disabled: open().isBusy }),
          button(t('clash_mine'), editor.saveOverNewer, {
            kind: 'danger',
            disabled: open().isBusy,
          }),
        ),
      ),
  );

  const stale = livePart(
    '',
    () => {
      const { tab, avatar } = open();
      const { publishedRevision } = avatar.runtime;
      return tab !== 'live' && !!publishedRevision && publishedRevision !== avatar.revision;
    },
    () => {
      const { tab, avatar } = open();
      const { publishedRevision } = avatar.runtime;
      const isStale = tab !== 'live' && !!publishedRevision && publishedRevision !== avatar.revision;
      return isStale && h('p.ns-faint', t('a:avatarCopy.stale'));
    },
  );
  const footer = editorFooter(editor, preparation, openMinutes);
  const node = h(
    '.av-editor',
    head.node,
    earlierChangesNote(own.copy, editor.discard),
    newer.node,
    bar.node,
    body,
    stale.node,
    footer.node,
  );
  ctx.onLeave(endAllMedia);

  function endAllMedia() {
    for (const media of body.querySelectorAll<HTMLMediaElement>('video, audio')) endMedia(media);
  }

  function drawTab() {
    node.dataset.record = open().avatar.id;
    const { tab } = open();
    const isOther = body.dataset.tab !== tab;
    const folds = new Map(
      [...body.querySelectorAll<HTMLDetailsElement>('details[data-fold]')].map((fold) => [
        fold.dataset.fold,
        fold.open,
      ]),
    );
    if (isOther) endAllMedia();
    body.dataset.tab = tab;
    if (bar.current !== tab) bar.select(tab, true);
    repaint(
      body,
      () => {
        const children = views[tab].draw();
        // opens the folds before `repaint` returns the focus, as a field in a closed fold can't have it
        for (const part of isOther ? [] : nodesOf(children))
          for (const fold of part instanceof Element ? [part, ...part.querySelectorAll('details')] : [])
            if (fold instanceof HTMLDetailsElement && folds.get(fold.dataset.fold)) fold.open = true;
        return children;
      },
      node,
    );
    ctx.setPlace(`${editor.name() || t('a:avatarCopy.new')} · ${tabLabel(tab)}`);
  }

  /** Marks the fields that a refusal is about. The first one gets the focus, once. */
  function mark() {
    const { problem, tab, isBusy } = open();
    const fields = problem?.fields ?? [];
    let first: HTMLElement | undefined;
    for (const control of body.querySelectorAll<HTMLInputElement>('[name]')) {
      const isMarked = fields.includes(control.name);
      control.ariaInvalid = isMarked ? 'true' : null;
      if (isMarked && control.name === fields[0]) first ??= control;
    }
    if (!problem || problem.isShown || isBusy || !first) return;
    problem.isShown = true;
    const shown = first;
    const fold = shown.closest('details');
    if (fold) fold.open = true;
    ctx.later(0, () => {
      if (open()?.tab !== tab) return;
      if (node.contains(document.activeElement) || isFocusLost()) shown.focus({ preventScroll: true });
      shown.scrollIntoView({ block: 'nearest' });
    });
  }

  /** The CSS selector of the control that gets the focus back after an action: disabled fields lose the focus. */
  let focusSelector: string | undefined;
  function disableWhileBusy(isBusy: boolean) {
    if (isBusy === body.disabled) return;
    const focused = document.activeElement as HTMLInputElement | null;
    if (isBusy && node.contains(focused))
      focusSelector = focused?.dataset.act
        ? `[data-act="${focused.dataset.act}"]`
        : focused?.name && `[name="${CSS.escape(focused.name)}"]`;
    body.disabled = isBusy;
    for (const tab of bar.node.querySelectorAll('button')) tab.disabled = isBusy;
  }
  function giveFocusBack() {
    if (open().isBusy || focusSelector === undefined) return;
    const control = focusSelector && node.querySelector<HTMLElement>(focusSelector);
    focusSelector = undefined;
    if (document.activeElement === node || isFocusLost()) (control || node).focus({ preventScroll: true });
  }
  node.tabIndex = -1;

  function update() {
    preparation.sync();
    const { tab, drawing, isBusy, avatar } = open();
    const { isConnected, isManaged, hasRivedo } = memory;
    disableWhileBusy(isBusy);
    for (const part of [head, newer, stale, footer]) part.update();
    const { status, faceId } = avatar.runtime;
    drawn([tab, drawing, avatar.revision, status, faceId, isConnected, isManaged, hasRivedo], drawTab);
    views[tab].update?.();
    mark();
    giveFocusBack();
  }
  return { own, node, update };
}
