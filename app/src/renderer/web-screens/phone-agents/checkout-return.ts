import type { CheckoutOutcome, CheckoutReturn } from './panels.ts';

/** The query keys in the address to which a payment page returns the owner. They are removed once they are read. */
export const RETURN_KEYS = ['panel', 'voice_auto_recharge', 'voice_credits', 'session_id'];

export function readCheckoutReturn(query: URLSearchParams): CheckoutReturn | undefined {
  const outcome = (key: string): CheckoutOutcome => {
    const said = query.get(key);
    return said === 'success' || said === 'cancelled' ? said : '';
  };
  const [panel, setup, pack] = [query.get('panel'), outcome('voice_auto_recharge'), outcome('voice_credits')];
  if (!setup && !pack && panel !== 'wallet' && panel !== 'numbers') return undefined;
  const session = query.get('session_id') ?? '';
  return {
    tab: panel === 'numbers' ? 'numbers' : 'wallet',
    setup,
    pack,
    session: /^cs_\w{6,200}$/.test(session) ? session : '',
  };
}
