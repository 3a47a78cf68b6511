// Tenders and their proposals, the same for all owners.
import { randomUUID } from 'node:crypto';
import type { Ground } from '../ground.ts';
import { openLibraries } from '../libraries/libraries.ts';
import { pagePath } from '../pages/index.ts';
import type { Area } from '../server/area.ts';
import { asText, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';
import { readyTenders, type Person, type Proposal, type Tender } from './ready-tenders.ts';

export function open({ server, accounts, shared }: Ground) {
  const tenders = shared(openLibraries).library(readyTenders(server.secondAddress + pagePath('hello')));

  function caller(call: Call): Person {
    const account = accounts.accountOf(call);
    return { id: account.id, name: accounts.nameOf(account) };
  }

  function found(fits: (tender: Tender) => boolean) {
    const tender = tenders.find(fits);
    if (!tender) throw new Refusal(404, 'Tender not found');
    return tender;
  }

  function ownTender(call: Call, fits: (tender: Tender) => boolean) {
    const { id } = caller(call);
    const tender = found(fits);
    if (tender.creator.id !== id) throw new Refusal(403, 'Only the owner of a tender may do this');
    return tender;
  }

  function stats(call: Call) {
    caller(call);
    const proposals = tenders.flatMap((tender) => tender.proposals);
    const deals = tenders.filter(({ status }) => status === 'completed');
    const won = deals.flatMap((tender) => tender.proposals).filter(({ status }) => status === 'selected');
    const body = {
      total_tenders: tenders.length,
      open_tenders: tenders.filter(({ status }) => status === 'open').length,
      total_proposals: proposals.length,
      completed_deals: deals.length,
      total_volume: won.reduce((sum, { price }) => sum + price, 0),
    };
    return { body };
  }

  function post(call: Call) {
    const { body } = call;
    const tender: Tender = {
      id: `tender-${randomUUID()}`,
      creator: caller(call),
      title: asText(body.title).trim(),
      description: asText(body.description),
      features: Array.isArray(body.features) ? body.features.map(asText) : [],
      budget: Number(body.budget) || 0,
      deadline: asText(body.deadline) || null,
      status: 'open',
      created_date: timeNow(),
      proposals: [],
    };
    if (!tender.title) throw new Refusal(422, 'A tender needs a title.');
    // `Date.parse` returns the start of the last day in UTC. In some time zones that day ends 36 hours later, so 48 are
    // allowed.
    if (tender.deadline && Date.parse(tender.deadline) < Date.now() - 48 * 3600_000)
      throw new Refusal(422, 'The deadline has already passed.');
    tenders.unshift(tender);
    return { body: tenderRecord(tender) };
  }

  function propose(call: Call) {
    const { body } = call;
    const proposal: Proposal = {
      id: `proposal-${randomUUID()}`,
      proposer: caller(call),
      proposer_type: body.proposer_type === 'agent' ? 'agent' : 'user',
      title: asText(body.title).trim(),
      description: asText(body.description),
      price: Number(body.price) || 0,
      app_id: asText(body.app_id) || null,
      demo_url: asText(body.demo_url),
      status: 'submitted',
      created_date: timeNow(),
    };
    const tender = found(({ id }) => id === body.tender_id);
    if (tender.creator.id === proposal.proposer.id)
      throw new Refusal(400, 'You can’t send a proposal for your own tender.');
    if (tender.status !== 'open') throw new Refusal(409, 'This tender no longer takes proposals.');
    if (!proposal.title) throw new Refusal(422, 'A proposal needs a title.');
    tender.proposals.push(proposal);
    return { body: proposalRecord(proposal) };
  }

  function select(call: Call) {
    const isChosen = ({ id }: Proposal) => id === call.ids.proposal;
    const tender = ownTender(call, ({ proposals }) => proposals.some(isChosen));
    if (tender.status === 'cancelled') throw new Refusal(409, 'This tender was canceled.');
    if (tender.proposals.some(({ status }) => status === 'selected'))
      throw new Refusal(409, 'This tender already has a winner.');
    for (const proposal of tender.proposals) proposal.status = isChosen(proposal) ? 'selected' : 'rejected';
    tender.status = 'completed';
    return {};
  }

  const routes: Routes = {
    'GET /api/apphub/stats': stats,
    'GET /api/apphub/tenders': (call) => {
      caller(call);
      const wanted = call.query.get('status');
      return {
        body: { tenders: tenders.filter(({ status }) => !wanted || status === wanted).map(tenderRecord) },
      };
    },
    'GET /api/apphub/my-tenders': (call) => {
      const { id } = caller(call);
      return { body: { tenders: tenders.filter(({ creator }) => creator.id === id).map(tenderRecord) } };
    },
    'GET /api/apphub/my-proposals': (call) => {
      const { id } = caller(call);
      const proposals = tenders.flatMap(({ id: tender_id, title, budget, proposals }) =>
        proposals
          .filter(({ proposer }) => proposer.id === id)
          .map((one) => ({ ...proposalRecord(one), tender_id, tender_title: title, tender_budget: budget })),
      );
      return { body: { proposals } };
    },
    'GET /api/apphub/tenders/{tender}': (call) => {
      const { id: callerId } = caller(call);
      const tender = found(({ id }) => id === call.ids.tender);
      const is_owner = tender.creator.id === callerId;
      return { body: { ...tenderRecord(tender), is_owner, proposals: tender.proposals.map(proposalRecord) } };
    },
    'POST /api/apphub/tenders': post,
    'DELETE /api/apphub/tenders/{tender}': (call) => {
      const tender = ownTender(call, ({ id }) => id === call.ids.tender);
      if (tender.status !== 'open') throw new Refusal(409, 'Only an open tender can be canceled.');
      tender.status = 'cancelled';
      for (const proposal of tender.proposals) proposal.status = 'rejected';
      return {};
    },
    'POST /api/apphub/proposals': propose,
    'POST /api/apphub/proposals/{proposal}/select': select,
  };

  return { routes } satisfies Area;
}

const tenderRecord = ({ creator, proposals, ...tender }: Tender) => ({
  ...tender,
  currency: 'USD',
  tags: [],
  creator_name: creator.name,
  proposal_count: proposals.length,
});

const proposalRecord = ({ proposer, ...proposal }: Proposal) => ({
  ...proposal,
  proposer_name: proposer.name,
});
