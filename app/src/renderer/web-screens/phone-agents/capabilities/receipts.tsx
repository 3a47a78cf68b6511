import { Ltr, UserText, useRowsOnScroll } from '../../kit/index.ts';
import { useI18n, type Speech } from '../../runtime/index.ts';
import { PanelSection } from '../panel-section.tsx';
import { moneyText } from './money.ts';
import type { ActionReceipt, CapabilityAction } from './records.ts';

interface ReceiptsProps {
  receipts: ActionReceipt[];
  actions: CapabilityAction[];
  onCheck(receipt: ActionReceipt): void;
}

/** What the agent has done in outside services. If the outcome is unknown, the owner can have the service asked. */
export function ActionReceipts({ receipts, actions, onCheck }: ReceiptsProps) {
  const speech = useI18n();
  const { say } = speech;
  const { rows, list } = useRowsOnScroll(receipts);
  return (
    <PanelSection title={say('Action receipts')}>
      {!receipts.length && <p className="muted">{say('No actions yet.')}</p>}
      <ul ref={list} className="voice-events">
        {rows.map((receipt) => {
          const { id, resource, status, simulated, currency, amount_minor } = receipt;
          const isOpen = !simulated && (status === 'pending' || status === 'unknown');
          return (
            <li key={id} className="ns-row">
              <div className="ns-grow">
                <strong>
                  {currency ? (
                    <Ltr text={`${moneyText(amount_minor)} ${currency}`} namesRow />
                  ) : (
                    <UserText
                      text={actions.find((action) => action.id === resource)?.name || resource}
                      namesRow
                    />
                  )}
                </strong>
                <p>
                  {simulated
                    ? say('{0} · Simulation', [receiptStatus(speech, status)])
                    : receiptStatus(speech, status)}
                </p>
                <p className="ns-faint">
                  <Ltr text={receipt.receipt.receipt_id || id} />
                </p>
              </div>
              {isOpen && (
                <button type="button" onClick={() => onCheck(receipt)}>
                  {say('Check provider status')}
                </button>
              )}
            </li>
          );
        })}
      </ul>
    </PanelSection>
  );
}

function receiptStatus({ say, t }: Speech, status: string) {
  const labels: Record<string, string> = {
    pending: say('Pending provider'),
    unknown: say('Status review needed'),
    completed: t('statusWords.completed'),
    declined: say('Declined'),
  };
  return (Object.hasOwn(labels, status) && labels[status]) || status;
}
