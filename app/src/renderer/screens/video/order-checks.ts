// What is checked before a video is made and paid for: model, texts, references (pictures and a voice sample), price
// and balance.
import { readCredits, type Credits, type Models, type Quote, type Reference } from './records.ts';
import { hasText, missingCents, modelOf, type Choices, type Texts } from './rules.ts';

/** The price of a video. A video can be ordered while its price is "unknown", but not while its price is "loading". */
export type Priced = { state: 'loading' | 'unknown' } | { state: 'known'; quote: Quote };

interface Order {
  meta: Models;
  choices: Choices;
  texts: Texts;
  quote: Priced;
  /** How many changes of the references are being sent. */
  referencesChanging: number;
  credits: Credits | undefined;
}

const isAvatarVideo = ({ meta, choices }: Pick<Order, 'meta' | 'choices'>) =>
  modelOf(meta, choices).provider === 'heygen';

/** The missing credit, in cents. An admin (an owner whom the platform counts as an administrator) pays nothing. */
export const missingFor = ({ quote, credits }: Pick<Order, 'quote' | 'credits'>, isAdmin: boolean) =>
  isAdmin ? 0 : missingCents(quote.state === 'known' ? quote.quote : undefined, credits?.spendableCents ?? 0);

export function canMake(order: Order, isAdmin: boolean): boolean {
  const { meta, choices, texts, quote, referencesChanging } = order;
  return (
    modelOf(meta, choices).isSelectable &&
    hasText(texts, choices) &&
    !referencesChanging &&
    (!isAvatarVideo(order) || (!!choices.avatarId && !!choices.voiceId)) &&
    quote.state !== 'loading' &&
    !missingFor(order, isAdmin)
  );
}

const addressesOf = (references: Reference[]) => references.map(({ url }) => url).join('\n');

/** Why the video can't be made with these references. `seen` are the references on display at the click. */
export function wrongReferences(order: Pick<Order, 'meta' | 'choices'>, seen: Reference[], now: Reference[]) {
  if (isAvatarVideo(order)) return undefined;
  if (addressesOf(seen) !== addressesOf(now)) return 'cr_vd_refs_changed';
  const types = seen.map(({ type }) => type);
  const lacksPicture = types.includes('audio') && !types.includes('image');
  return lacksPicture ? 'w:videoStudio.err.needImageForVoice' : undefined;
}

/** The balance in the answer to an order may lack packs and offers, so the known packs and offers are kept. */
export function creditsAfter(known: Credits | undefined, answer: Record<string, unknown>): Credits {
  const told = readCredits(answer);
  return {
    ...told,
    packs: answer.packs ? told.packs : (known?.packs ?? []),
    offers: answer.upgrade_offers ? told.offers : (known?.offers ?? []),
  };
}
