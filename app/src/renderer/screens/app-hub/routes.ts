import { route } from '../../../shared/platform-path.ts';
import { orFound } from '../../shared/unanswered.ts';
import { listIn, type ScreenContext } from '../host/index.ts';
import { readNamed } from '../kits/account/index.ts';
import { readProposal, readStats, readTender, type AppTender, type TenderProposal } from './tenders.ts';

const TENDERS = '/api/apphub/tenders';
const PROPOSALS = '/api/apphub/proposals';

interface NewTender {
  title: string;
  description: string;
  features: string[];
  budget: number;
  deadline: string | null;
}

interface NewProposal {
  tender_id: string;
  title: string;
  description: string;
  price: number;
  app_id: string | null;
  demo_url: string;
  proposer_type: string;
}

export function hubRoutes({ api, get }: ScreenContext) {
  const tendersAt = async (path: string) => listIn(await get(path), 'tenders').map(readTender);
  const myTenders = () => tendersAt('/api/apphub/my-tenders');
  const myProposals = async () =>
    listIn(await get('/api/apphub/my-proposals'), 'proposals').map(readProposal);
  const isOf =
    ({ title, description }: NewTender | NewProposal) =>
    (one: AppTender | TenderProposal) =>
      one.title === title && one.description === description;
  return {
    stats: async () => readStats(await get('/api/apphub/stats')),
    openTenders: () => tendersAt('/api/apphub/tenders?status=open'),
    myTenders,
    myProposals,
    tender: async (id: string) => readTender(await get(route`/api/apphub/tenders/${id}`)),
    myApps: async () => listIn(await get('/api/apps/my-apps'), 'apps').map(readNamed),
    post: (tender: NewTender) =>
      orFound<unknown>(
        TENDERS,
        () => api('POST', TENDERS, { ...tender, currency: 'USD', tags: [] }),
        async () => (await myTenders()).filter(({ status }) => status === 'open').find(isOf(tender)),
      ),
    cancel: (id: string) => api('DELETE', route`/api/apphub/tenders/${id}`),
    propose: (proposal: NewProposal) =>
      orFound<unknown>(
        PROPOSALS,
        () => api('POST', PROPOSALS, proposal),
        async () => (await myProposals()).find(isOf(proposal)),
      ),
    select: (id: string) => api('POST', route`/api/apphub/proposals/${id}/select`),
  };
}
