// One contract, as the owner follows it. Its parts aren't rebuilt when the contract is read again, so typed text stays.
import { button, h, livePart, toast } from '../../kits/making/index.ts';
import { joined } from '../../../words/figures.ts';
import { dayTime } from '../dates.ts';
import { openEditor } from '../editor/opening.ts';
import { muted, stateBadge, type View } from '../parts.ts';
import { contractFiles, knownNames, signers, statusFacts } from '../contract-facts.ts';
import type { Contract } from '../records.ts';
import { shellForView, type Shell } from '../shell.ts';
import { isActive } from '../code-names.ts';
import { t } from '../words.ts';
import { downloadSigned } from '../list/table.ts';
import { activitySection } from './activity.ts';
import { changeRequests } from './change-requests.ts';
import { deliverySection } from './deliveries.ts';
import { documentsView } from './documents.ts';
import { signingLinks } from './links.ts';
import { manageSection } from './manage.ts';

export function detailView(screen: Shell): View {
  const { state } = screen;
  const shown = () => state.detail!;
  const name = joined(shown().spec.title, ...knownNames(shown()));
  // Each opening of the contract has its own `shell`, the object that sends the view's requests. So the main process
  // can tell the openings apart: if the owner sends a reminder, leaves before the platform has answered, comes back and
  // presses again, the main process sends no second reminder, but returns the answer to the first request.
  const { shell, leave } = shellForView(screen, () => name);

  const heading = livePart(
    'ct-title',
    () => {
      const { spec, reference_code, status } = shown();
      return [knownNames(shown()), spec.title, reference_code, status];
    },
    () => {
      const { spec, reference_code, status } = shown();
      const names = knownNames(shown()).join(', ');
      return [
        h(
          'div',
          h('h2', { dir: 'auto' }, names || spec.title),
          (names || reference_code) &&
            h(
              'p.muted',
              names && h('bdi', spec.title),
              names && reference_code && ' · ',
              h('bdi', reference_code),
            ),
        ),
        stateBadge(status),
      ];
    },
  );

  const status = livePart(
    '',
    () => [statusFacts(shown()), actFacts(shell, shown()), state.sendConfirm],
    () => statusCard(shell, shown()),
  );

  const confirm = livePart(
    '',
    () => state.sendConfirm && shown().status === 'draft' && shell.canSend(),
    () => state.sendConfirm && shown().status === 'draft' && shell.canSend() && sendDraftCard(shell),
  );

  const links = signingLinks(shell, shown);
  const documents = documentsView(shell, shown);
  const requests = changeRequests(shell, shown);
  const manage = manageSection(shell, shown);
  const deliveries = deliverySection(shell, shown);
  const activity = activitySection(shell, shown);

  return {
    node: h(
      '.ct-detail.ns-stack',
      button(t('Back to list'), shell.leaveDetail, { small: true }),
      heading.node,
      status.node,
      links.node,
      confirm.node,
      documents.node,
      h('.ct-sections', requests.node, manage.node, deliveries.node, activity.node),
    ),
    update() {
      const contract = shown();
      heading.update();
      status.update();
      const isShared = contract.status !== 'draft' && (isActive(contract) || signers(contract).length > 1);
      links.node.hidden = !isShared;
      if (isShared) links.update();
      confirm.update();
      documents.update();
      requests.node.hidden = contract.status === 'draft';
      manage.update();
      deliveries.update();
      activity.update();
    },
    leave() {
      documents.leave();
      leave();
    },
  };
}

/** Whether there is a signer who can be reminded by mail. */
const canRemind = (contract: Contract) =>
  isActive(contract) &&
  contract.spec.signing_options?.email_invitation !== false &&
  signers(contract).some(({ id, email }) => email && !(id in contract.signatures));

const actFacts = (shell: Shell, contract: Contract) => [
  contract.status,
  shell.canEdit(),
  shell.canSend(),
  contractFiles(contract).signed.length > 0,
  canRemind(contract),
];

function statusCard(shell: Shell, contract: Contract): HTMLElement {
  const { state, api } = shell;
  const { tone, lines, facts } = statusFacts(contract);
  const { status, id } = contract;
  const { total, signed } = facts;
  const steps: [word: string, done: boolean, at: string, note?: string][] = [
    ['Sent', true, facts.sentAt],
    ['Opened', facts.opened, facts.openedAt],
    ['Signed', total > 0 && signed === total, facts.signedAt, total > 1 ? `${signed}/${total}` : ''],
    ['Signed copy ready', status === 'completed', facts.completedAt],
  ];
  const remind = () =>
    shell.attempt(async () => {
      await api.remind(id);
      toast(t('Reminder queued for sending.'), 'ok');
      await shell.refreshDetail();
    });
  const askToSend = () => {
    state.sendConfirm = true;
    shell.draw();
  };
  /** Opens the current draft, which may have changed since this card was drawn. */
  const edit = () => state.detail && openEditor(shell, { mode: 'edit', contract: state.detail });
  const isDraft = status === 'draft';
  return h(
    'section.ct-status.ns-card',
    { dataset: { tone } },
    h('p', h('strong', lines[0]), ' ', lines.slice(1).join(' ')),
    !isDraft &&
      h(
        'ol.ct-steps',
        steps.map(([word, done, at, note]) =>
          h(
            'li',
            { class: done && 'done' },
            h('span', done && '✓ ', t(word), note && ` ${note}`),
            done && at && h('.ns-faint', dayTime(at)),
          ),
        ),
      ),
    h(
      '.ns-row',
      isDraft && shell.canEdit() && button(t('Edit and send'), edit, { kind: 'primary' }),
      isDraft &&
        shell.canSend() &&
        !shell.canEdit() &&
        button(t('Review and send draft'), askToSend, { kind: 'primary' }),
      status === 'completed' &&
        contractFiles(contract).signed.length > 0 &&
        button(t('Download signed document'), () => downloadSigned(shell, id), {
          kind: 'primary',
          icon: 'file',
        }),
      status === 'completed' &&
        button(
          t('Download evidence package'),
          () => shell.save(api.paths.evidence(id), `${id}-evidence.zip`),
          {
            kind: 'plain',
            icon: 'file',
          },
        ),
      shell.canSend() && canRemind(contract) && button(t('Send reminder'), remind, { kind: 'plain' }),
    ),
  );
}

function sendDraftCard(shell: Shell): HTMLElement {
  const { state } = shell;
  async function send() {
    const contract = state.detail;
    if (contract) await shell.send(contract, 30, 3);
  }
  const cancel = () => {
    state.sendConfirm = false;
    shell.draw();
  };
  return h(
    'section.ns-card.ns-stack',
    h('h3', t('Confirm sending')),
    muted(
      t(
        'Review the documents and recipients. The content will be frozen and sent for verification and signing, valid for 30 days with reminders every 3 days.',
      ),
    ),
    h(
      '.ns-row',
      button(t('Send invitations'), send, { kind: 'primary', icon: 'send' }),
      button(t('Cancel'), cancel, { kind: 'plain' }),
    ),
  );
}
