// What has to be so before a video is made and paid for: a model, its words, its references, its price and the balance.
import { readCredits, type Credits, type Models, type Quote, type Reference } from './records.ts';
import { hasText, missingCents, modelOf, type Choices, type Texts } from './rules.ts';

/** A price that is being asked for holds the button; one that can't be had doesn't. */
export type Priced = { state: 'asked' | 'unknown' } | { state: 'known'; quote: Quote };

interface Order {
  meta: Models;
  choices: Choices;
  texts: Texts;
  quote: Priced;
  /** Changes of the references that are on their way. */
  referencesChanging: number;
  credits: Credits | undefined;
}

const isAvatarVideo = ({ meta, choices }: Pick<Order, 'meta' | 'choices'>) =>
  modelOf(meta, choices).provider === 'heygen';

/** In cents. An admin pays nothing. */
export const missingFor = ({ quote, credits }: Pick<Order, 'quote' | 'credits'>, isAdmin: boolean) =>
  isAdmin ? 0 : missingCents(quote.state === 'known' ? quote.quote : undefined, credits?.spendableCents ?? 0);

export function canMake(order: Order, isAdmin: boolean): boolean {
  const { meta, choices, texts, quote, referencesChanging } = order;
  return (
    modelOf(meta, choices).isSelectable &&
    hasText(texts, choices) &&
    !referencesChanging &&
    (!isAvatarVideo(order) || (!!choices.avatarId && !!choices.voiceId)) &&
    quote.state !== 'asked' &&
    !missingFor(order, isAdmin)
  );
}

const addressesOf = (references: Reference[]) => references.map(({ url }) => url).join('\n');

/** Why it isn't made with these references. `seen` are those that the owner saw at the press, `now` those of the platform. */
export function wrongReferences(order: Pick<Order, 'meta' | 'choices'>, seen: Reference[], now: Reference[]) {
  if (isAvatarVideo(order)) return undefined;
  if (addressesOf(seen) !== addressesOf(now)) return 'cr_vd_refs_changed';
  const types = seen.map(({ type }) => type);
  const lacksPicture = types.includes('audio') && !types.includes('image');
  return lacksPicture ? 'w:videoStudio.err.needImageForVoice' : undefined;
}

/** The balance that comes with a video may leave out what there is to buy. */
export function creditsAfter(known: Credits | undefined, answer: Record<string, unknown>): Credits {
  const told = readCredits(answer);
  return {
    ...told,
    packs: answer.packs ? told.packs : (known?.packs ?? []),
    offers: answer.upgrade_offers ? told.offers : (known?.offers ?? []),
  };
}
