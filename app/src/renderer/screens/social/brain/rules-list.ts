// Rules with their buttons, grouped by where they apply. An open edit or history stays when the rules are read again.
import { route } from '../../../../shared/platform-path.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { saveOver } from '../../../controls/save-over.ts';
import { openCopy, type WorkingCopy } from '../../../controls/working-copy.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { firstRows, grownList } from '../../../shared/long-list.ts';
import { liveRows, type LiveRow } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { badge, fill, h, repaint, setText, type ScreenContext } from '../../host/index.ts';
import type { Hub } from '../hub.ts';
import type { Rule, Style } from '../records.ts';
import { named, t } from '../words.ts';
import { evidenceList } from './evidence.ts';
import { groupRules, type RuleGroup } from './rule-groups.ts';
import { actionFailure } from './action-failure.ts';

export const RULE_LENGTH = 600;

interface RulesOptions {
  /** Called after a rule was changed. */
  saved(): unknown;
  openItem(id: string): unknown;
}

type RuleRows = ReturnType<typeof ruleRows>;

/** One row for each rule, so that an open edit stays when the rule moves to another group or list. */
export function ruleRows(ctx: ScreenContext, hub: Hub, options: RulesOptions) {
  const rows = new Map<string, LiveRow<Rule>>();
  return {
    of({ id }: Rule) {
      const row = rows.get(id) ?? ruleRow(ctx, hub, id, options);
      rows.set(id, row);
      return row;
    },
    /** Forgets the rows of all other rules. */
    keep(rules: readonly Rule[]) {
      const ids = new Set(rules.map(({ id }) => id));
      for (const id of rows.keys()) if (!ids.has(id)) rows.delete(id);
    },
  };
}

export function rulesList(hub: Hub, rows: RuleRows) {
  const node = h('.rule-groups');
  const groups = liveRows<RuleGroup>(node, () => {
    const heading = h('h3', { dir: 'auto', tabIndex: -1 });
    const list = h('ul.panel-rows');
    const own = grownList(list, liveRows<Rule>(list, rows.of, heading).show, firstRows(8));
    return {
      row: h('section', heading, list),
      update({ label, rules }) {
        setText(heading, label);
        own.show(rules);
      },
    };
  });

  return {
    node,
    show(rules: readonly Rule[], styles: readonly Style[]) {
      const styleName = (id: string) => styles.find((style) => style.id === id)?.name ?? '';
      groups.show(groupRules(rules, { businessOf: hub.businessOf, styleName }));
    },
  };
}

function ruleRow(ctx: ScreenContext, hub: Hub, id: string, { saved, openItem }: RulesOptions): LiveRow<Rule> {
  const { calls } = hub;
  let rule: Rule | undefined;
  let isEditing = false;
  let historyOf = '';
  const beginHistory = ctx.newest();

  const mark = h('span.rule-mark');
  const body = h('p.rule-body', { dir: 'auto', 'data-row-name': '' });
  const box = h('textarea', { rows: 2, dir: 'auto', maxLength: RULE_LENGTH, ariaLabel: t('edit') });
  const line = h('div');
  /** Stores the text while the owner edits the rule. Undefined at all other times. */
  let copy: WorkingCopy<{ body: string }> | undefined;
  box.oninput = () => copy?.change({ body: box.value });
  ctx.onLeave(() => copy?.leave());
  const editor = h(
    '.ns-stack',
    { hidden: true },
    line,
    box,
    h(
      '.ns-row',
      busyButton('primary', t('save'), saveBody),
      button('ghost', t('cancel'), () => {
        copy?.end();
        endEdit();
      }),
    ),
  );
  const facts = h('.ns-row.ns-faint');
  const refused = h('p.failure', { role: 'alert' });
  const acts = h('.panel-row-actions');
  const history = h('div', { hidden: true });
  const text = h('.set-text', body, editor, facts, refused, history);
  const row = h('li.panel-row.rule', { tabIndex: -1 }, mark, text, acts);
  const whenOther = whenDifferent();

  async function change(what: { status?: 'active' | 'retired'; body?: string }): Promise<boolean> {
    refused.textContent = '';
    try {
      await calls.changeRule(id, what);
    } catch (failure) {
      sayFailed(refused, failure, actionFailure(failure));
      return false;
    }
    await saved();
    // an accepted rule has moved to its group, and lost the focus
    if (row.isConnected && document.activeElement === document.body) row.focus();
    return true;
  }

  function edit() {
    isEditing = true;
    const write = ({ body: words }: { body: string }) => void (box.value = words);
    copy = openCopy(
      ctx.copyOf('rule', id, route`/api/content/brain/rules/${id}/evidence`),
      { body: rule?.body ?? '' },
      write,
    );
    fill(line, earlierChangesNote(copy, write));
    draw();
    box.focus();
  }
  function endEdit() {
    isEditing = false;
    copy?.leave();
    copy = undefined;
    draw();
    row.focus();
  }
  async function saveBody() {
    const words = box.value.trim();
    const own = copy;
    if (!words || !own) return;
    refused.textContent = '';
    try {
      const isDone = await saveOver(own, {
        async read() {
          const { rules } = await calls.brain([]);
          return { body: rules.find((one) => one.id === id)?.body ?? rule?.body ?? '' };
        },
        write: ({ body: now }) => calls.changeRule(id, { body: now.trim() }),
        nameOf: () => t('edit'),
        signal: ctx.signal,
      });
      if (!isDone) return;
    } catch (failure) {
      sayFailed(refused, failure, actionFailure(failure));
      return;
    }
    own.end();
    await saved();
    endEdit();
  }

  function toggleHistory() {
    history.hidden = !history.hidden;
    historyOf = '';
    if (!history.hidden) fill(history, loadingNote());
    draw();
  }
  async function loadHistory(updated: string) {
    if (history.hidden || historyOf === updated) return;
    historyOf = updated;
    const isWanted = beginHistory();
    const all = await calls.evidence(id).catch(() => []);
    if (isWanted() && !history.hidden) fill(history, evidenceList(all, openItem));
  }

  function draw() {
    if (!rule) return;
    const { polarity, topic, origin, strength, contradictions, status } = rule;
    const isDo = polarity !== 'avoid';
    row.dataset.status = status;
    mark.className = `rule-mark ${isDo ? 'do' : 'avoid'}`;
    fill(mark, iconEl(isDo ? 'check' : 'close', 14));
    mark.role = 'img';
    mark.ariaLabel = named('brain.polarity', polarity);
    body.textContent = rule.body;
    body.hidden = isEditing;
    editor.hidden = !isEditing;
    const words = copy?.mergeRecord({ body: rule.body }).body;
    if (words !== undefined && box.value !== words) box.value = words;
    fill(
      facts,
      h('span', named('brain.topics', topic)),
      h('span', named('brain.origin', origin)),
      h('span', t('brain.strength', { n: strength })),
      contradictions > 0 && badge(t('brain.contradictions', { n: contradictions }), 'warn'),
      status !== 'active' && badge(named('brain.status', status), status === 'proposed' ? 'accent' : ''),
    );
    acts.hidden = isEditing;
    repaint(
      acts,
      () => [
        status === 'proposed' && busyButton('primary', t('brain.accept'), () => change({ status: 'active' })),
        status === 'retired'
          ? iconButton(
              'rewind',
              () => t('restore'),
              () => change({ status: 'active' }),
            )
          : iconButton(
              'archive',
              () => t('brain.retire'),
              () => change({ status: 'retired' }),
            ),
        iconButton('edit', () => t('edit'), edit),
        historyButton(),
      ],
      row,
    );
    void loadHistory(rule.updated);
  }
  function historyButton() {
    const made = iconButton(
      'clock',
      () => t(history.hidden ? 'brain.history' : 'brain.hideHistory'),
      toggleHistory,
    );
    made.ariaPressed = String(!history.hidden);
    return made;
  }

  return {
    row,
    update(next) {
      rule = next;
      whenOther(next, draw);
    },
  };
}
