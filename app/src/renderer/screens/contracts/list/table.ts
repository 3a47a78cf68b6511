// The list of contracts, as a table or as cards. A row is built once, and redrawn only if its content has changed.
import { grownList } from '../../../shared/long-list.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { badge } from '../../host/index.ts';
import { button, fill, h } from '../../kits/making/index.ts';
import { day, dayTime, plainDate, relative } from '../dates.ts';
import { stateBadge } from '../parts.ts';
import { contractFiles, knownNames, signers } from '../contract-facts.ts';
import type { Contract } from '../records.ts';
import type { Shell } from '../shell.ts';
import { isActive } from '../code-names.ts';
import { t } from '../words.ts';
import { MOST } from './selecting.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { liveRows } from '../../../shared/rows-by-id.ts';

const WEEK = 604_800_000;
/** Shown in place of a missing time. */
const NONE = '−';
/** If the list is narrower than this, in pixels, its rows are shown as cards. */
const NARROW = 760;

export function contractTable(shell: Shell) {
  const { state } = shell;

  function sortOther() {
    const sort = state.filters.sort === 'oldest' ? 'newest' : 'oldest';
    state.filters = { ...state.filters, sort };
    shell.draw();
    void shell.reload();
  }
  const headRow = h('tr');
  const changedHead = whenDifferent();
  function drawHead() {
    const isOldest = state.filters.sort === 'oldest';
    changedHead([isOldest, !!state.selecting], () => {
      const sort = button(`${t('Sent')} ${isOldest ? '↑' : '↓'}`, sortOther, {
        title: t(isOldest ? 'Newest first' : 'Oldest first'),
        small: true,
      });
      const cells = [t('Signer'), t('Document'), t('Status'), sort, t('Signed')];
      fill(
        headRow,
        state.selecting && h('th', { scope: 'col', ariaLabel: t('Selected') }),
        cells.map((cell) => h('th', { scope: 'col' }, cell)),
        h('th', { scope: 'col', ariaLabel: t('Actions') }),
      );
    });
  }

  const body = h('tbody');
  const node = h('table.ct-table', h('thead', headRow), body);
  const frame = h('div', node);
  const rows = liveRows<Contract>(body, (first) => {
    let contract = first;
    const row = h('tr', { onclick: open });
    const changed = whenDifferent();

    function open(event: Event) {
      if ((event.target as Element).closest('button, input, a, label')) return;
      if (getSelection()?.toString()) return; // the owner is selecting text to copy
      void shell.openDetail(contract.id);
    }
    return {
      row,
      update(item) {
        contract = item;
        const cells = cellsOf(item);
        const { selecting, chosen } = state;
        const isChosen = chosen.has(item.id);
        const isFull = !!selecting && chosen.size >= MOST[selecting] && !isChosen;
        changed([cells, selecting, isChosen, isFull, shell.canSend()], () =>
          fill(row, selectCell(item, isChosen, isFull), drawnCells(shell, item, cells)),
        );
      },
    };
  });

  const shown = grownList(body, rows.show);

  function selectCell(contract: Contract, isChosen: boolean, isFull: boolean) {
    const { selecting } = state;
    if (!selecting) return null;
    if (selecting === 'evidence' && contract.status !== 'completed') return h('td');
    const box = h('input', {
      type: 'checkbox',
      checked: isChosen,
      disabled: isFull,
      ariaLabel: contract.spec.title,
    });
    box.onchange = () => {
      state.chosen = new Set(state.chosen);
      if (box.checked) state.chosen.add(contract.id);
      else state.chosen.delete(contract.id);
      shell.draw();
    };
    return h('td.ct-pick', box);
  }

  /** Whether the pane is too narrow for columns, such as beside the chat. */
  let isNarrow = false;
  const layOut = () => node.classList.toggle('cards', isNarrow || state.view === 'cards');
  const watch = new ResizeObserver(([entry]) => {
    isNarrow = (entry?.contentRect.width ?? 0) < NARROW;
    layOut();
  });
  watch.observe(frame);

  return {
    node: frame,
    leave: () => watch.disconnect(),
    show(contracts: Contract[]) {
      node.hidden = !contracts.length;
      layOut();
      drawHead();
      shown.show(contracts);
    },
  };
}

function cellsOf(contract: Contract) {
  const { spec, contact, status, signatures, opened_at, expires_at, created_at, completed_at } = contract;
  const names = knownNames(contract).join(', ');
  const people = signers(contract);
  const active = isActive(contract);
  const addresses = people.filter(({ name, email }) => name && email).map(({ email }) => email);
  const known = names || spec.title;
  const signed = Object.keys(signatures).length;
  const left = active ? serverMs(expires_at) - Date.now() : 0;
  return {
    name: known,
    reach: [contact.phone, addresses.join(', ') || (contact.email === known ? '' : contact.email)].filter(
      Boolean,
    ),
    title: names ? spec.title : '',
    reference: contract.reference_code,
    folder: contract.folder,
    tags: contract.tags,
    followUp: plainDate(contract.follow_up),
    status,
    progress: !active
      ? ''
      : people.length > 1 && signed
        ? t('{done} of {total} have signed.', { done: signed, total: people.length })
        : opened_at
          ? t('Opened {when}', { when: relative(opened_at) })
          : opened_at === null
            ? t('Not opened yet')
            : '',
    expires: left > 0 && left < WEEK ? t('Link expires {when}', { when: relative(expires_at) }) : '',
    sent: day(created_at),
    sentAt: dayTime(created_at),
    ago: active ? relative(created_at) : '',
    signed: status === 'completed' && completed_at ? dayTime(completed_at) : NONE,
  };
}

function drawnCells(shell: Shell, contract: Contract, cells: ReturnType<typeof cellsOf>) {
  const { id, status } = contract;
  const open = () => shell.openDetail(id);
  const name = button(h('span', { dir: 'auto', 'data-row-name': '' }, cells.name), open);
  name.classList.add('ct-link');
  return [
    h(
      'td.ct-signer',
      name,
      cells.reach.map((line) => h('.ns-faint', { dir: 'auto' }, line)),
    ),
    h(
      'td.ct-document',
      cells.title && h('div', { dir: 'auto' }, cells.title),
      h(
        '.ct-marks.ns-faint',
        cells.reference && h('bdi', cells.reference),
        cells.folder && h('bdi', cells.folder),
        cells.tags.map((tag) => badge(tag)),
        cells.followUp && h('span', `${t('Follow-up date')}: `, h('bdi', cells.followUp)),
      ),
    ),
    h(
      'td.ct-state',
      stateBadge(status),
      cells.progress && h('.ns-faint', cells.progress),
      cells.expires && h('.ns-faint.ck-warn', cells.expires),
    ),
    h(
      'td.ct-sent',
      h('span', { title: () => cells.sentAt }, cells.sent),
      cells.ago && h('.ns-faint', cells.ago),
    ),
    h('td', { class: `ct-signed ${cells.signed === NONE ? 'none' : ''}` }, cells.signed),
    h(
      'td.ct-acts',
      status === 'completed' && [
        button(t('View signed document'), open, { small: true }),
        button(t('Download'), () => downloadSigned(shell, id), {
          small: true,
          title: t('Download signed document'),
        }),
      ],
      isActive(contract) &&
        shell.canSend() &&
        button(t('Signing link'), () => shell.openDetail(id, { share: true }), { small: true, icon: 'link' }),
    ),
  ];
}

/** Saves each signed document where the owner chooses. If there is none, opens the contract instead. */
export async function downloadSigned(shell: Shell, id: string) {
  await shell.attempt(async () => {
    const { signed } = contractFiles(await shell.api.contract(id));
    if (!signed.length) return shell.openDetail(id);
    for (const file of signed) await shell.save(shell.api.paths.file(file.id), file.name);
  });
}
