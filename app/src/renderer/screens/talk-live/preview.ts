// Beside a call that builds an app: the progress of the build, and a button that shows the app.
import { shortened } from '../../../shared/cut.ts';
import { plainLine } from '../../../shared/plain-line.ts';
import { iconEl } from '../../look/icons.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import { busyButton } from '../../controls/busy-button.ts';
import { fill, h, repaint } from '../host/index.ts';
import type { BuildLogLine } from './tools/build-log.ts';
import type { Builds } from './tools/builds.ts';
import { t } from './words.ts';

const icons: Record<BuildLogLine['kind'], string> = {
  phase: 'chevron',
  chat: 'message',
  file: 'edit',
  done: 'check',
};

export function buildPreview(builds: Builds) {
  const address = h('.vt-address', { dir: 'auto' });
  const openSmall = h('span');
  const view = h('.vt-view');
  const node = h(
    'section.vt-preview',
    { ariaLabel: t('preview_label') },
    h('header', address, openSmall),
    view,
  );
  const log = h('ul.vt-log');
  const whenView = whenDifferent();
  const whenLog = whenDifferent();
  const openButton = (className: string) => busyButton(className, t('preview_open'), builds.openPreview);

  function drawView(state: 'building' | 'ready' | 'empty') {
    if (state === 'building')
      return h(
        '.vt-building',
        h('p', h('span.spinner'), h('strong', t('building'))),
        log,
        h('p.ns-faint', t('build_note')),
      );
    return h(
      '.vt-screen',
      iconEl('display', 32),
      h('p', t(state === 'ready' ? 'resume_done' : 'preview_empty')),
      state === 'ready' && openButton('primary'),
    );
  }

  return {
    node,
    paint() {
      const [build, app] = [builds.current(), builds.app()];
      const isShown = app !== '' && builds.hasFinished();
      const state = build ? 'building' : isShown ? 'ready' : 'empty';
      whenView([state, app, isShown], () => {
        address.textContent = shortened(app, 18) || t('preview_label');
        repaint(openSmall, () => isShown && state === 'building' && openButton('ghost tiny-btn'));
        repaint(view, () => drawView(state));
      });
      if (!build) return;
      whenLog(build.log, () => {
        fill(
          log,
          build.log.map(({ kind, text }) =>
            h('li', iconEl(icons[kind], 14), h('span', { dir: 'auto' }, plainLine(text))),
          ),
        );
        log.scrollTop = log.scrollHeight;
      });
    },
  };
}
