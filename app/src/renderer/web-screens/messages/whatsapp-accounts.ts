// The WhatsApp numbers of a business, grouped by account.
import { readsInOrder } from '../../../shared/late-answers.ts';
import { route, type Route } from '../../../shared/platform-path.ts';
import { asList, asRecord, asText, texts } from '../../screens/host/index.ts';
import type { Speech } from '../runtime/index.ts';

export type WhatsAppNumber = ReturnType<typeof readWhatsAppNumber>;

export function readWhatsAppNumber(value: unknown) {
  const one = asRecord(value);
  const health = asRecord(one.health);
  const id = asText(one.phone_number_id);
  return {
    id,
    phone: asText(one.display_phone) || asText(one.display_phone_number) || id,
    account: asText(one.waba_id) || asText(one.business_id),
    ...texts(one, 'account_name', 'verified_name', 'account_alias', 'account_description'),
    needsOwner: one.requires_owner_action === true,
    canSend: one.can_send !== false,
    agent: asText(one.agent_id),
    health: one.health
      ? {
          title: asText(health.title),
          message: asText(health.message),
          language: asText(health.language),
          url: asText(health.provider_action_url),
        }
      : undefined,
  };
}

type Request = (path: Route, options?: { method?: 'PATCH' | 'SET'; body?: object }) => Promise<unknown>;

/**
 * Each change returns all phone numbers as they are after the change. If a later change was answered first, they are
 * read again.
 */
export function whatsAppAccounts(request: Request) {
  const read = (answer: unknown) => {
    const { numbers } = asRecord(answer);
    return Array.isArray(numbers) ? numbers.map(readWhatsAppNumber) : undefined;
  };
  const numbers = async () =>
    asList(asRecord(await request(route`/api/waba-onboarding/accounts`)).numbers).map(readWhatsAppNumber);
  const begin = readsInOrder();
  async function change(path: Route, options: Parameters<Request>[1]) {
    const isWanted = begin();
    const answer = read(await request(path, options));
    if (!isWanted()) return numbers().catch(() => undefined); // if this read fails, the change was still made
    return answer;
  }
  return {
    numbers,
    saveProfile: (account: string, body: { alias: string; description: string }) =>
      change(route`/api/waba-onboarding/accounts/${account}/profile`, { method: 'PATCH', body }),
    fetchNames: (account: string) =>
      change(route`/api/waba-onboarding/accounts/${account}/refresh-names`, { method: 'SET' }),
  };
}

export type WhatsAppAccounts = ReturnType<typeof whatsAppAccounts>;

export const whatsappAccountName = (
  { account_alias, verified_name }: Pick<WhatsAppNumber, 'account_alias' | 'verified_name'>,
  { say }: Pick<Speech, 'say'>,
) => account_alias || verified_name || say('Unnamed business account');

/** Groups the phone numbers by account. The accounts are in the order in which they first appear. */
export const groupNumbersByAccount = <Number extends Pick<WhatsAppNumber, 'account'>>(
  numbers: Number[],
): [account: string, numbers: Number[]][] =>
  [...new Set(numbers.map(({ account }) => account))].map((id) => [
    id,
    numbers.filter(({ account }) => account === id),
  ]);
