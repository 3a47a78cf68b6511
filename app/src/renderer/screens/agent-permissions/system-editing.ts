// The two tabs about the owner's apps: who may edit one from a chat or a group, and what these people did.
import { loadingNote } from '../../controls/load-notes.ts';
import { literal, panelRows } from '../../controls/panel-parts.ts';
import { joined } from '../../words/figures.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import {
  badge,
  errorText,
  failNote,
  fill,
  fmtDate,
  h,
  loadedView,
  type ScreenContext,
} from '../host/index.ts';
import { field, type Named } from '../kits/account/index.ts';
import { editorsTab, type AppList } from './editors-tab.ts';
import { maskPhone } from './mask-phone.ts';
import { systemRights, type LogEntry } from './system-rights.ts';
import { has, t } from './words.ts';

const actionTones: Record<string, 'ok' | 'bad' | 'accent' | 'warn' | ''> = {
  edit: 'accent',
  edit_denied: 'bad',
  grant: 'ok',
  revoke: 'warn',
  publish: '',
};

interface Group {
  jid: string;
  name: string;
}

interface Tab {
  node: HTMLElement;
  show(): unknown;
}

export function systemEditing(ctx: ScreenContext, groups: () => Group[]) {
  const calls = systemRights(ctx);
  let apps: Named[] = [];
  let agents: Named[] = [];
  let appId = '';
  let isOn: boolean | undefined;
  let failed = '';
  let editors: ReturnType<typeof editorsTab> | undefined;
  let log: ReturnType<AppList> | undefined;
  /** The functions that repaint the tabs opened so far. */
  const shows = new Map<HTMLElement, () => void>();
  const begin = ctx.newest();

  async function load() {
    const isWanted = begin();
    failed = '';
    if (isOn === undefined) showAll();
    try {
      const [enabled, allApps, team] = await Promise.all([calls.isOn(), calls.apps(), calls.agents()]);
      if (!isWanted()) return;
      [isOn, apps, agents] = [enabled, allApps, team];
      if (!apps.some(({ id }) => id === appId)) appId = apps[0]?.id ?? '';
    } catch (failure) {
      if (!isWanted()) return;
      failed = errorText(failure, t('acc_perms_load_failed'));
    }
    showAll();
  }

  const showAll = () => shows.forEach((show) => show());

  /** What both tabs show as long as there is no app to choose; null after that. */
  function gate() {
    if (failed) return failNote(failed, load);
    if (isOn === undefined) return loadingNote();
    if (!isOn) return h('p.empty', t('acc_perms_ed_off'));
    if (!apps.length) return [h('p.muted', t('acc_perms_ed_intro')), h('p.empty', t('acc_perms_no_apps'))];
    return null;
  }

  function appPicker() {
    const picker = h(
      'select',
      { onchange: choose, 'data-passing': '' },
      apps.map(({ id, name }) => h('option', { value: id }, name)),
    );
    picker.value = appId;
    function choose() {
      appId = picker.value;
      showAll();
    }
    return field(t('acc_perms_system'), picker);
  }

  /** The content of a tab is built once. Choosing another app updates this content. */
  function paintTab(panel: HTMLElement, build: () => Tab, intro?: string) {
    let content: Tab | undefined;
    let shown = '';
    function show() {
      const closed = gate();
      if (closed) {
        shown = '';
        return void fill(panel, closed);
      }
      const signature = JSON.stringify([appId, apps]);
      content ??= build();
      if (shown !== signature) {
        const hadFocus = panel.querySelector('select') === document.activeElement;
        const picker = appPicker();
        fill(panel, h('.ns-stack.perm-system', intro && h('p.muted', intro), picker, content.node));
        if (hadFocus) picker.querySelector('select')?.focus();
      }
      shown = signature;
      content.show();
    }
    shows.set(panel, show);
    show();
  }

  const listOf: AppList = (read, row, empty) => {
    const rows = panelRows(row);
    const node = h('div');
    let shownFor = '';
    let view: { node: HTMLElement; reload(): unknown } | undefined;
    return {
      node,
      show() {
        if (shownFor === appId) return view?.reload();
        shownFor = appId;
        const own = appId;
        view = loadedView(ctx, {
          load: () => read(own),
          paint: (entries) => (entries.length ? rows(entries) : h('p.empty', empty)),
          failed: t('acc_perms_load_failed'),
        });
        fill(node, view.node);
      },
      reload: () => view?.reload(),
    };
  };

  const places = (scope: 'group' | 'agent') =>
    scope === 'group' ? groups().map(({ jid, name }) => ({ id: jid, name })) : agents;

  return {
    load,
    appName: () => apps.find(({ id }) => id === appId)?.name ?? '',
    paintEditors(panel: HTMLElement) {
      const parts = { ctx, calls, appId: () => appId, places, listOf, changed: () => log?.reload() };
      paintTab(panel, () => (editors = editorsTab(parts)), t('acc_perms_ed_intro'));
    },
    paintLog(panel: HTMLElement) {
      paintTab(panel, () => (log = listOf(calls.log, logRow, t('acc_perms_no_log'))));
    },
    groupsChanged: () => editors?.offerPlaces(),
  };
}

function logRow({ action, actor, phone, detail, channel, at }: LogEntry) {
  const key = `acc_perms_act_${action}`;
  return h(
    'li.perm-line.ns-row',
    badge(has(key) ? t(key) : action, actionTones[action] ?? ''),
    h(
      '.ns-grow',
      h(
        'p',
        h('strong', h('bdi', actor || t('acc_perms_unknown'))),
        ' ',
        h('span.ns-faint', phone ? literal(maskPhone(phone)) : t('acc_perms_you')),
      ),
      !!detail && h('p.muted', h('bdi', detail)),
    ),
    // isolated, or a Latin name would reorder the date beside it in right-to-left text
    h('span.ns-faint', joined(channel && inOwnDirection(channel), fmtDate(at))),
  );
}
