// A contract's history. The platform checks that nobody has changed the history afterwards.
import { h, livePart } from '../../kits/making/index.ts';
import { dayTime } from '../dates.ts';
import { keptSection } from '../parts.ts';
import { signerName } from '../contract-facts.ts';
import type { Contract, ContractEvent } from '../records.ts';
import type { Shell } from '../shell.ts';
import { DELIVERY_KINDS, DELIVERY_STATES, EVENTS, wordIn } from '../code-names.ts';
import { t } from '../words.ts';

export function activitySection({ state }: Shell, shown: () => Contract) {
  const part = livePart(
    'ns-stack',
    () => [shown().events, shown().chain_valid],
    () => [
      h(
        'p',
        t(
          shown().chain_valid
            ? 'The event chain passed its integrity check.'
            : 'The integrity check failed. Contact the platform administrator.',
        ),
      ),
      h(
        'ol.ct-timeline',
        shown().events.map((event) =>
          h(
            'li',
            h('span.ns-faint', dayTime(event.at)),
            h('b', eventLabel(shown(), event)),
            h('span.muted', { dir: 'auto' }, actorName(shown(), event.actor)),
          ),
        ),
      ),
    ],
  );
  return {
    node: keptSection(state, `${shown().id} activity`, t('Activity & evidence'), (body) =>
      body.append(part.node),
    ),
    update: part.update,
  };
}

export function eventLabel(
  { deliveries }: Pick<Contract, 'deliveries'>,
  { kind, detail }: ContractEvent,
): string {
  const known = wordIn(EVENTS, kind);
  if (known !== undefined) return known;
  const [, step = '', state = ''] = /^(delivery|finalization)_(.+)$/.exec(kind) ?? [];
  const outcome = wordIn(DELIVERY_STATES, state);
  if (outcome === undefined) return kind;
  const ofDelivery = deliveries.find(({ id }) => id === detail.delivery_id)?.kind;
  const about = step === 'finalization' ? ['finalize'] : [detail.kind, ofDelivery];
  const words = about.flatMap((one = '') => wordIn(DELIVERY_KINDS, one) ?? []);
  return `${words[0] ?? t('Sending and delivery')}: ${outcome}`;
}

export function actorName(contract: Contract, actor: string): string {
  const recipient = contract.spec.recipients.find(({ id }) => id === actor);
  if (recipient) return signerName(contract, recipient);
  if (actor === 'platform') return t('The system');
  return /^[\da-f]{8}-[\da-f-]{20,}$/i.test(actor) ? t('Your team') : actor;
}
