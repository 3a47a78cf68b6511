// Which contacts have allowed messages, and how that is known.
import { timeAt } from '../server/routes.ts';
import { contains, sorted } from './contact-queries.ts';
import type { Audience, Contact } from './records.ts';

const PAGE = 50;

const isDocumented = ({ consent }: Contact) =>
  !!(consent.email_opt_in ?? consent.whatsapp_opt_in ?? consent.sms_opt_in);
const isBlocked = ({ status, consent, emailBlocks }: Contact) =>
  status !== 'active' || !!consent.sms_opt_out || !!consent.whatsapp_opt_out || !!emailBlocks;

const views: Record<string, (contact: Contact) => boolean> = {
  all: () => true,
  documented: isDocumented,
  blocked: isBlocked,
  unknown: (contact) => !isDocumented(contact),
};

const pageOf = <Row>(rows: Row[], query: URLSearchParams) => {
  const offset = Number(query.get('offset'));
  return rows.slice(offset, offset + PAGE);
};

export function listPermissions(audience: Audience, query: URLSearchParams) {
  const found = [...audience.contacts.values()].filter((one) => contains(one, query.get('search') ?? ''));
  const counts = Object.fromEntries(
    Object.entries(views).map(([name, holds]) => [
      name === 'all' ? 'all_count' : name,
      found.filter(holds).length,
    ]),
  );
  const latest = new Map(audience.changes.map((change) => [change.contact, change]));
  const rows = found.filter(views[query.get('view') ?? 'all'] ?? views.all!).map((contact) => {
    const { id, full_name, email, phone, status, consent, emailBlocks } = contact;
    const { at, actor_kind = '', actor_id = '', source = '' } = latest.get(id) ?? {};
    return {
      ...{ id, full_name, email, phone, status, consent, email_restricted: !!emailBlocks },
      ...{ occurred_at: at ? timeAt(at) : '', actor_kind, actor_id, source },
    };
  });
  const contacts = pageOf(sorted(rows, query.get('sort') ?? 'name', query.get('direction') ?? 'asc'), query);
  return { contacts, count: rows.length, counts };
}

export function consentHistory({ changes }: Audience, contact: Contact, query: URLSearchParams) {
  const events = changes
    .filter((one) => one.contact === contact.id)
    .map(({ contact: _, at, ...change }) => ({ ...change, occurred_at: timeAt(at) }));
  const { full_name, email, phone, status, consent, emailBlocks = [] } = contact;
  return {
    contact: { full_name, email, phone, status, consent },
    email_blocks: emailBlocks,
    events: pageOf(
      sorted(events, query.get('sort') ?? 'occurred_at', query.get('direction') ?? 'desc'),
      query,
    ),
    count: events.length,
  };
}
