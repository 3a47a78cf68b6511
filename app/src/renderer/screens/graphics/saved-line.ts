// The line under the tabs: whether the work is saved, and a button to try again or to resume earlier work.
import { button, fill, h } from '../kits/making/index.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import type { CopyStatus } from './cloud-copy.ts';
import type { Studio, Tab } from './studio.ts';
import { t } from './words.ts';

const words: Record<CopyStatus, () => string> = {
  loading: () => t('cr_gr_cloud_loading'),
  empty: () => t('cr_gr_cloud_empty'),
  previous: () => t('cr_gr_cloud_previous'),
  'load-error': () => t('cr_gr_cloud_load_error'),
  pending: () => t('cr_gr_cloud_pending'),
  saving: () => t('saving'),
  saved: () => t('saved'),
  error: () => t('cr_gr_cloud_error'),
  conflict: () => t('cr_gr_cloud_conflict'),
};

export function savedLine({ copy, ...studio }: Studio, tab: () => Tab): HTMLElement {
  const line = h('.ns-row.gr-saved');
  const changed = whenDifferent();
  const retry = {
    'load-error': () => studio.load(),
    conflict: copy.keepMine,
    error: copy.flush,
  };

  function update() {
    const { status } = copy;
    const isShown = tab() !== 'slideshow';
    const canResume = studio.canResume();
    const isBusy = studio.isBusy();
    changed([status, isShown, canResume, isBusy], () => {
      line.hidden = !isShown;
      const act = status in retry ? retry[status as keyof typeof retry] : undefined;
      const isTrouble = !!act;
      fill(
        line,
        status === 'loading' && h('span.spinner'),
        h(
          'span',
          { role: isTrouble ? 'alert' : 'status', class: isTrouble ? 'ck-error' : 'muted' },
          words[status](),
        ),
        canResume && button(t('resume'), studio.resume, { small: true, kind: 'plain', disabled: isBusy }),
        act &&
          button(t(status === 'conflict' ? 'cr_gr_cloud_keep_mine' : 'request_retry'), act, {
            small: true,
            kind: 'plain',
          }),
      );
    });
  }
  studio.onPaint(update);
  studio.onSaved(update);
  update();
  return line;
}
