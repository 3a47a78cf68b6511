// The tab of rules that answer comments automatically, and of keywords that send a guide.
import './auto.css';
import { failureLine, makeToggle } from '../../../../controls/fields.ts';
import { busyButton, whileBusy } from '../../../../controls/busy-button.ts';
import { sayFailed } from '../../../../controls/failure-lines.ts';
import { iconEl } from '../../../../look/icons.ts';
import { button } from '../../../../shared/element.ts';
import { appendRows, firstRows } from '../../../../shared/long-list.ts';
import { emptyNote, h, loadedView, type LoadedView, type ScreenContext } from '../../../host/index.ts';
import { failureText, networkTile } from '../../../kits/social/index.ts';
import type { AutoReply } from '../../audience-records.ts';
import type { Hub, HubView } from '../../hub.ts';
import { itemLink } from '../../item-link.ts';
import { named, t } from '../../words.ts';
import { guidesView } from './guides.ts';
import { ruleSheet } from './rule-sheet.ts';

export function autoTab(ctx: ScreenContext, hub: Hub): HubView {
  let asksAbout = '';
  const refused = failureLine();
  const drawn = firstRows();

  /** Changes or deletes a rule. After a failure, the table stays, and so does the question whether to delete a rule. */
  async function change(work: () => Promise<unknown>) {
    refused.textContent = '';
    try {
      await work();
    } catch (failure) {
      sayFailed(refused, failure, failureText(failure, t('genericError')));
      return;
    }
    asksAbout = '';
    await view.reload();
  }

  const edit = (rule?: AutoReply) => ruleSheet(hub, rule, view.reload);

  function row(rule: AutoReply) {
    const { id, isKeywords, keywords, item, platform, action, sent, isActive } = rule;
    const when = isKeywords ? t('inbox.auto.words', { w: keywords.join(', ') }) : t('inbox.auto.any');
    const title = hub.state.items.find((one) => one.id === item)?.title ?? item;
    const { toggle, box } = makeToggle(isActive);
    box.ariaLabel = `${t('inbox.auto.cols.active')}: ${when}`;
    box.onclick = (event) => {
      event.preventDefault();
      void whileBusy(box, () => change(() => hub.calls.changeAutoReply(id, { active: !isActive })));
    };
    const ask = (about: string) => () => {
      asksAbout = about;
      view.repaint();
    };
    const cell = (
      name: 'on' | 'platform' | 'action' | 'sent' | 'active',
      ...content: Parameters<typeof h>[1][]
    ) => h('td.hub-number', { dataset: { heading: t(`inbox.auto.cols.${name}`) } }, content as never);
    return h(
      'tr',
      h('td', h('b', { dir: 'auto', 'data-row-name': '' }, when)),
      cell('on', item ? itemLink(hub, item, title) : t('inbox.auto.allPosts')),
      cell('platform', platform ? networkTile(platform, { size: 20 }) : t('inbox.auto.allPlatforms')),
      cell('action', named('inbox.auto.actions', action)),
      cell('sent', [sent]),
      cell('active', toggle),
      h(
        'td',
        h(
          '.ns-row.hub-rule-acts',
          asksAbout === id
            ? [
                h('span', { role: 'alert' }, t('inbox.auto.deleteAsk')),
                button('', t('cancel'), ask('')),
                busyButton('danger', t('delete'), () => change(() => hub.calls.removeAutoReply(id))),
              ]
            : [
                button('ghost tiny-btn', t('edit'), () => edit(rule)),
                button('ghost tiny-btn', t('delete'), ask(id)),
              ],
        ),
      ),
    );
  }

  const view: LoadedView<AutoReply[]> = loadedView(ctx, {
    load: hub.calls.autoReplies,
    paint(rules) {
      if (!rules.length) return emptyNote(t('inbox.auto.empty'));
      const headings = (['when', 'on', 'platform', 'action', 'sent', 'active'] as const).map((name) =>
        h('th', t(`inbox.auto.cols.${name}`)),
      );
      return h(
        'table.hub-table.hub-rules',
        h('thead', h('tr', headings, h('td'))),
        appendRows(h('tbody'), rules, row, drawn),
      );
    },
  });
  const add = button('primary', undefined, () => edit());
  add.append(iconEl('plus', 16), t('newRule'));
  const guides = guidesView(ctx, hub, { isEmbedded: true });

  return {
    node: h(
      '.ns-stack.hub-auto',
      h('.hub-inbox-bar', add),
      refused,
      view.node,
      h('h2', t('inbox.auto.keyword')),
      guides.node,
    ),
    update: () => view.repaint(),
    refresh: () => Promise.all([view.reload(), guides.refresh?.()]),
  };
}
