// Tenders and proposals as the screen knows them, and who may do what with them.
import { readAmount } from '../../words/figures.ts';
import { asList, asNumber, asRecord, asText, texts } from '../host/readers.ts';

export type AppTender = ReturnType<typeof readTender>;
export type TenderProposal = ReturnType<typeof readProposal>;
export type AppHubStats = ReturnType<typeof readStats>;

export function readTender(answer: unknown) {
  const tender = asRecord(answer);
  const proposals = asList(tender.proposals).map(readProposal);
  return {
    ...readShared(tender),
    features: asList(tender.features).map(asText),
    /** What the author of the tender offers to pay; 0 leaves the price to the proposals. */
    budget: asNumber(tender.budget),
    /** The deadline as a date without a time. */
    deadline: asText(tender.deadline),
    creator_name: asText(tender.creator_name),
    proposal_count: asNumber(tender.proposal_count ?? proposals.length),
    // only the answer for a single tender has `is_owner` and `proposals`
    is_owner: !!tender.is_owner,
    proposals,
  };
}

export function readProposal(answer: unknown) {
  const proposal = asRecord(answer);
  return {
    ...readShared(proposal),
    price: asNumber(proposal.price),
    ...texts(proposal, 'demo_url', 'proposer_type', 'proposer_name'),
    // only the list of the owner's own proposals has `tender_title` and `tender_budget`
    tender_title: asText(proposal.tender_title),
    tender_budget: asNumber(proposal.tender_budget),
  };
}

const readShared = (record: Record<string, unknown>) =>
  texts(record, 'id', 'title', 'description', 'status', 'created_date');

export function readStats(answer: unknown) {
  const stats = asRecord(answer);
  return {
    total_tenders: asNumber(stats.total_tenders),
    open_tenders: asNumber(stats.open_tenders),
    total_proposals: asNumber(stats.total_proposals),
    completed_deals: asNumber(stats.completed_deals),
    total_volume: asNumber(stats.total_volume),
  };
}

export const mayCancel = ({ status }: AppTender) => status === 'open';

export const mayPropose = ({ status, is_owner }: AppTender) => status === 'open' && !is_owner;

export const mayChoose = (tender: AppTender, proposal: TenderProposal) =>
  tender.is_owner && tender.status !== 'completed' && proposal.status === 'submitted';

/** Reads the text of a budget or price box. An empty box counts as 0. */
export const amountOf = (typed: string) => (typed.trim() ? readAmount(typed) : 0);
