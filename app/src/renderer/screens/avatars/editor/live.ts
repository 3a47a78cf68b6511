// The live test: a call with the published avatar in a window of its own, or the reason why it can't start yet.
import { h } from '../../host/index.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { button, icon } from '../../kits/making/index.ts';
import { linesOf } from '../config.ts';
import { isDeploymentId } from '../embed/snippet.ts';
import { linkTo } from '../site.ts';
import { t, type AvatarWord } from '../words.ts';
import { hint } from './controls.ts';
import type { Editor } from './editor.ts';

const MOST_ORIGINS = 30;

export interface LiveFacts {
  isRivedo: boolean;
  /** Whether the avatar's engine can be used. The avatar provider's engine needs a connected account. */
  isConnected: boolean;
  status: string;
  hasDeployment: boolean;
  isChanged: boolean;
  isOriginBlocked: boolean;
}

/** The first reason why the avatar can't be called; undefined if it is ready. */
export function liveBlock(facts: LiveFacts): AvatarWord | undefined {
  const { isRivedo, isConnected, status, hasDeployment, isChanged, isOriginBlocked } = facts;
  if (!isConnected) return 'a:avatarCopy.connection_required';
  if (status === 'inactive') return 'a:avatarCopy.livePaused';
  if (status !== 'active' || (!isRivedo && !hasDeployment)) return 'a:avatarCopy.liveNeedsActivation';
  if (isChanged) return 'a:avatarCopy.liveUnpublished';
  if (!isRivedo && isOriginBlocked) return 'a:avatarCopy.liveOriginBlocked';
  return undefined;
}

export function liveTab(editor: Editor) {
  const { ctx, open, config, library } = editor;
  const { id, runtime, sharing } = open().avatar;
  const { memory } = library;
  const isRivedo = editor.isRivedo() && runtime.engine === 'rivedo';
  const origins = linesOf(config().allowed_origins);
  const page = ctx.absolute('/');
  const origin = sharing.origin || (URL.canParse(page) ? new URL(page).origin : '');
  const blocked = liveBlock({
    isRivedo,
    isConnected: isRivedo ? memory.hasRivedo : memory.isConnected,
    status: runtime.status,
    hasDeployment: isDeploymentId(runtime.deploymentId),
    isChanged: editor.isUnpublished(),
    isOriginBlocked: !!origins.length && !origins.includes(origin),
  });

  /** The button is busy until the window has loaded: a second press would start a second call, which costs minutes. */
  async function call() {
    try {
      await qv2.create.avatarLive(linkTo(ctx, sharing.url) || `/avatar/${encodeURIComponent(id)}`);
    } catch (failure) {
      ctx.host.toastFailure(failure);
    }
  }
  const allow = () =>
    origins.length < MOST_ORIGINS
      ? button(
          t('a:avatarCopy.liveAllowOrigin'),
          () => editor.change('allowed_origins', [...origins, origin], { isDrawn: true }),
          { kind: 'plain', icon: 'plus' },
        )
      : button(t('a:avatarCopy.embed'), () => editor.goTo('embed'), { kind: 'plain', icon: 'globe' });

  return [
    h('div', h('h2', t('a:avatarCopy.liveTitle')), hint(t('a:avatarCopy.liveIntro'))),
    h(
      'section.ns-card.ns-stack.av-live',
      { dataset: { state: blocked ? 'blocked' : 'ready' } },
      !blocked && icon('camera', 28),
      h('p', { role: blocked ? 'status' : undefined }, t(blocked ?? 'a:avatarCopy.liveReadyHelp')),
      blocked === 'a:avatarCopy.liveOriginBlocked'
        ? [h('code', { dir: 'ltr' }, origin), allow()]
        : button(t('a:avatarCopy.test'), call, { kind: 'primary', icon: 'external', disabled: !!blocked }),
    ),
    hint(t('a:avatarCopy.testHelp')),
    hint(t('cr_av_live_window')),
  ];
}
