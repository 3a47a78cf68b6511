// From which addresses an account and each of its apps send mail, and how these are set up. The areas of the practice
// platform (`areas.ts`) get them by `shared(openSenders)`.
interface Domain {
  domain: string;
  /** Whether the domain has the DNS records that mail from it needs. */
  hasRecords: boolean;
  verified_for_sending: boolean;
}

export const noGmail = { connected: false, email: '', name: '', needs_reconnect: false };

const atStart = () => ({
  gmail: noGmail,
  onboarding: undefined as
    | { delivery_mode: string; profile: unknown; consents: unknown; accepted: boolean; status: string }
    | undefined,
  sending_enabled: false,
  domains: [] as Domain[],
});

export type Sender = ReturnType<typeof atStart>;
export type { Domain };

export const ACCOUNT_SENDER = 'account-sender';

export function openSenders() {
  const senders = new Map<string, Sender>();
  function senderWith(id: string): Sender {
    const sender = senders.get(id) ?? atStart();
    senders.set(id, sender);
    return sender;
  }
  return {
    senderWith,
    ofAccount: (owner: string) => senderWith(`${ACCOUNT_SENDER} ${owner}`),
    all: () => [...senders.values()],
  };
}
