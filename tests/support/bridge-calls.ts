import type { Page } from 'playwright-core';

/** How long each of `count` calls took, in milliseconds. Calls `appInfo`, which needs no request to the platform. */
export function bridgeCalls(page: Page, { count, bytes = 0 }: { count: number; bytes?: number }) {
  return page.evaluate(
    async ({ count, bytes }) => {
      const { qv2 } = globalThis as unknown as { qv2: { appInfo(...values: unknown[]): Promise<unknown> } };
      const values = bytes ? [new Uint8Array(bytes)] : [];
      const durations: number[] = [];
      for (let call = 0; call < count; call++) {
        const asked = performance.now();
        await qv2.appInfo(...values);
        durations.push(performance.now() - asked);
      }
      return durations;
    },
    { count, bytes },
  );
}
