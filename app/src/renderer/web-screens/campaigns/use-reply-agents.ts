import { useEffect, useState } from 'react';
import type { Named } from './reply.tsx';
import type { CampaignApi } from './requests.ts';

/** The agents that can answer replies. Agents that were created in this composer come first. */
export function useReplyAgents(api: CampaignApi) {
  const [made, setMade] = useState<Named[]>([]);
  const [found, setFound] = useState<Named[]>([]);
  useEffect(() => {
    let isWanted = true;
    api.replyAgents().then(
      (agents) => isWanted && setFound(agents),
      () => {}, // if this fails, only a new agent can be chosen
    );
    return () => void (isWanted = false);
  }, [api]);
  return {
    all: [...made, ...found.filter(({ id }) => !made.some((one) => one.id === id))],
    add: (agent: Named) => setMade((before) => [agent, ...before]),
  };
}
