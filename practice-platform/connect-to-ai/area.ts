import { openAppStore } from '../apps/app-store.ts';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { mcpEndpoint } from './endpoint.ts';
import { callsAtStart, tokenRoutes, tokensAtStart } from './tokens.ts';

export function open({ accounts, shared }: Ground) {
  const tokens = tokensAtStart();
  const calls = callsAtStart(tokens);
  return {
    routes: { ...tokenRoutes(accounts, tokens, calls), ...mcpEndpoint(tokens, calls, shared(openAppStore)) },
  } satisfies Area;
}
