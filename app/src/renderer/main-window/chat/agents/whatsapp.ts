// Which agents can be reached on WhatsApp, and continuing the open conversation on the owner's phone.
import type { WhatsAppLink, WhatsAppRouting } from '../../../../shared/records/agent.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import { alertDialog } from '../../../controls/dialogs.ts';
import { reportLateFailure } from '../../../controls/late-failures.ts';
import { $, el } from '../../../shared/element.ts';
import { ownerWaits } from '../../../shared/owner-waits.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { hideNotice, showNotice } from '../../ground/layout/index.ts';
import { stateOfVisit, onPlace, place, stillHere } from '../../ground/place/index.ts';
import { transcript } from '../transcript/index.ts';
import { openVerifyModal } from './phone-check.ts';

const known = stateOfVisit('business', (): { routing: WhatsAppRouting } => ({ routing: {} }));

export function startWhatsapp() {
  const control = $('btn-continue-wa');
  control.onclick = () => void whileBusy(control, continueOnWhatsapp);
  onPlace('entered', updateWaButton);
}

/** Reads which agents are on WhatsApp. Never throws: if that can't be read, no agent shows WhatsApp. */
export async function refreshWaMap() {
  const kept = known();
  kept.routing = await qv2OfOpenBusiness()
    .waRoutedMap()
    .catch(() => ({}));
  updateWaButton();
}

export function agentHasWa(agentId: string): boolean {
  const { cloud, routed } = known().routing;
  return Boolean(cloud?.[agentId] || routed?.[agentId]);
}

function updateWaButton() {
  $('btn-continue-wa').classList.toggle('hidden', !agentHasWa(place.agentId));
}

async function continueOnWhatsapp(): Promise<void> {
  const here = stillHere('conversation');
  const hasWaited = ownerWaits();
  const title = () => t('continue_wa');
  hideNotice('whatsapp');
  /**
   * Tells the owner in a dialog. If the owner is doing something else by now, a notice is shown instead: a dialog would
   * take the keys that the owner presses next.
   */
  const say = async (body: () => string) => {
    if (hasWaited()) await alertDialog({ title, body });
    else showNotice('whatsapp', { title, body, tone: 'bad', closable: true, isHere: here });
  };
  const verify = async () => {
    hideNotice('whatsapp');
    if ((await openVerifyModal()) && here()) await continueOnWhatsapp();
  };
  try {
    const link = await qv2OfOpenBusiness().waLinkOwner(place.agentId, place.conversationId);
    if (!here()) return;
    if (link.ok) showNote(link);
    else if (link.needs === 'number') await say(() => link.message || t('wa_need_number'));
    else if (link.needs === 'verify' && hasWaited()) await verify();
    else if (link.needs === 'verify')
      showNotice('whatsapp', {
        title: () => t('verify_phone_title'),
        closable: true,
        isHere: here,
        action: verify,
      });
  } catch (failure) {
    if (!here()) return reportLateFailure(title(), friendlyError(failure), failure);
    await say(() => friendlyError(failure));
  }
}

function showNote({ delivered, wa_link }: WhatsAppLink) {
  const note = el('div', 'wa-note');
  note.role = 'status';
  note.append(
    el('strong', 'title', () => t('continue_wa')),
    el('p', 'body muted', () => t('wa_sent')),
  );
  if (wa_link && !delivered) {
    const link = note.appendChild(el('a', '', () => t('wa_link_fallback')));
    link.href = wa_link;
    link.rel = 'external';
  }
  transcript().add(note);
  transcript().pinToEnd(true);
}
