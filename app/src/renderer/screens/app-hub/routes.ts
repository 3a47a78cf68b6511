import { route } from '../../../shared/platform-path.ts';
import { listIn, type ScreenContext } from '../host/index.ts';
import { readNamed } from '../kits/account/index.ts';
import { readProposal, readStats, readTender } from './tenders.ts';

export interface NewTender {
  title: string;
  description: string;
  features: string[];
  budget: number;
  deadline: string | null;
}

export interface NewProposal {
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
  return {
    stats: async () => readStats(await get('/api/apphub/stats')),
    openTenders: () => tendersAt('/api/apphub/tenders?status=open'),
    myTenders: () => tendersAt('/api/apphub/my-tenders'),
    myProposals: async () => listIn(await get('/api/apphub/my-proposals'), 'proposals').map(readProposal),
    tender: async (id: string) => readTender(await get(route`/api/apphub/tenders/${id}`)),
    myApps: async () => listIn(await get('/api/apps/my-apps'), 'apps').map(readNamed),
    post: (tender: NewTender) => api('POST', '/api/apphub/tenders', { ...tender, currency: 'USD', tags: [] }),
    cancel: (id: string) => api('DELETE', route`/api/apphub/tenders/${id}`),
    propose: (proposal: NewProposal) => api('POST', '/api/apphub/proposals', proposal),
    select: (id: string) => api('POST', route`/api/apphub/proposals/${id}/select`),
  };
}
