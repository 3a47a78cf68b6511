import { asList, asRecord, asText } from '../../../screens/host/index.ts';
import type { Speech } from '../../runtime/index.ts';
import { phoneErrorText } from '../errors.ts';
import { campaignErrorText } from './consent.ts';
import { CAMPAIGN_FIELD_LABELS, labelOf, type Say } from './labels.ts';

/** One sentence for a failed request, with the name of the setting that was refused. */
export function workspaceErrorText(error: unknown, speech: Speech): string {
  const { say } = speech;
  const setting = settingOf(asRecord(error).detail, say);
  const sentence = campaignErrorText(error, speech);
  if (setting && sentence) return `${setting}: ${sentence}`;
  if (setting) return say('Check this setting and try again: {0}.', [setting]);
  return sentence || phoneErrorText(error, say);
}

/** The name of the refused setting. The platform names a setting as `field`, or by its path in the request. */
function settingOf(detail: unknown, say: Say): string {
  const place = asText(asRecord(detail).field) || asList(asRecord(asList(detail)[0]).loc).join('.');
  const path = place.replace(/^(body\.)?(config\.)?/, '');
  const known = Object.keys(CAMPAIGN_FIELD_LABELS).find((one) => `${path}.`.startsWith(`${one}.`));
  return known ? labelOf(CAMPAIGN_FIELD_LABELS, known, say) : '';
}
