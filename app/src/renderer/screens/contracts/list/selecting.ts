// Actions on many contracts at once: reminding, archiving, and downloading the evidence that they were signed.
import { badge } from '../../host/index.ts';
import { button, fill, h, livePart, select } from '../../kits/making/index.ts';
import { errorWords } from '../errors.ts';
import { muted, type View } from '../parts.ts';
import type { BulkAnswer } from '../routes.ts';
import type { Shell } from '../shell.ts';
import { t } from '../words.ts';

export const MOST = { bulk: 50, evidence: 20 };

/** The button that begins and ends selecting contracts for `kind`. */
export function selectToggle(shell: Shell, kind: 'bulk' | 'evidence', word: string) {
  const { state } = shell;
  const isOn = () => state.selecting === kind;
  function toggle() {
    const next = isOn() ? '' : kind;
    shell.endSelection();
    state.selecting = next;
    shell.draw();
  }
  return livePart('', isOn, () => button(t(isOn() ? 'Finish selection' : word), toggle, { kind: 'plain' }));
}

const ACTIONS = { remind: 'Send reminder', archive: 'Archive', unarchive: 'Restore from archive' };

export function bulkPanel(shell: Shell): View {
  const { state, api } = shell;
  const offered = Object.entries(ACTIONS).filter(([act]) =>
    act === 'remind' ? shell.canSend() : shell.canEdit(),
  );
  const box = select(
    offered.map(([value, word]) => ({ value, label: t(word) })),
    offered[0]?.[0],
    { ariaLabel: t('Bulk actions') },
  );
  /** The answer to the last preview or action. `ids` are the previewed contracts: the action runs on no others. */
  let result: (BulkAnswer & { ids: string[] }) | undefined;
  const answer = h('.ns-stack');
  box.onchange = () => {
    result = undefined;
    update();
  };

  async function run(execute: boolean) {
    const ids = execute ? (result?.ids ?? []) : [...state.chosen];
    const action = box.value;
    await shell.attempt(async () => {
      const next = await api.bulk(state.wid, ids, action, execute);
      if (box.value !== action) return;
      result = { ...next, ids };
      update();
      if (execute) void shell.reload();
    });
  }

  const count = livePart(
    'ns-row',
    () => [...state.chosen],
    () => [
      h('span', `${t('Selected')}: ${state.chosen.size}/${MOST.bulk}`),
      button(t('Preview action'), () => run(false), { kind: 'plain', disabled: !state.chosen.size }),
      button(t('Finish selection'), () => {
        shell.endSelection();
        shell.draw();
      }),
    ],
  );

  const isPreviewed = () =>
    !!result && result.ids.length === state.chosen.size && result.ids.every((id) => state.chosen.has(id));

  const outcome = livePart(
    'ns-stack',
    () => [result, isPreviewed()],
    () => {
      if (!result) return null;
      const { preview, items } = result;
      const done = t(box.value === 'remind' ? 'Queued for delivery' : 'Updated');
      return [
        muted(
          t(
            preview
              ? 'Review the list and recipients before confirming. Eligibility is checked again when executed.'
              : 'The action finished. Each contract shows its own result.',
          ),
        ),
        h(
          'ul.ct-lines',
          items.map(({ title, recipients, error }) =>
            h(
              'li',
              h('span.ns-grow', h('b', { dir: 'auto' }, title), ' ', h('span.muted', recipients.join(', '))),
              error ? badge(errorWords(error), 'bad') : badge(preview ? t('Ready') : done, 'ok'),
            ),
          ),
        ),
        preview && !isPreviewed() && muted(t('The selection has changed. Preview the action again.')),
        preview &&
          button(t('Confirm and run'), () => run(true), {
            kind: 'primary',
            disabled: !isPreviewed() || !items.some(({ eligible }) => eligible),
          }),
      ];
    },
  );

  function update() {
    count.update();
    outcome.update();
  }
  fill(answer, outcome.node);
  return {
    node: h(
      'section.ns-card.ns-stack',
      { ariaLabel: t('Bulk actions') },
      h('.ns-row', box, count.node),
      answer,
    ),
    update,
  };
}

export function evidencePanel(shell: Shell): View {
  const { state, api } = shell;
  const part = livePart(
    'ns-card ns-stack',
    () => [...state.chosen],
    () => [
      h(
        '.ns-row',
        button(
          `${t('Download selected evidence')} (${state.chosen.size})`,
          () =>
            shell.save(api.paths.evidenceOfMany(state.wid), 'contracts-evidence.zip', {
              envelope_ids: [...state.chosen],
            }),
          { kind: 'primary', disabled: !state.chosen.size },
        ),
        state.chosen.size > 0 &&
          button(t('Clear selection'), () => {
            state.chosen = new Set();
            shell.draw();
          }),
      ),
      muted(
        t(
          'Up to 20 completed contracts, 100 MiB total. Each contract has a separate ZIP with originals, signed documents and evidence.',
        ),
      ),
    ],
  );
  return part;
}
