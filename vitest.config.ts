import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { testWorkers } from './tools/workers.mjs';

const maxWorkers = testWorkers();
/** Journeys take longer if the practice platform answers late: see `practice-platform/server/shaken.ts`. */
const patience = process.env.QV_SHAKEN ? 3 : 1;

/**
 * The tests that go through all views of a screen take minutes each, so they begin first. If they began last, one
 * worker would run them while the others wait.
 */
class WalksFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const sorted = await super.sort(files);
    const isWalk = ({ moduleId }: TestSpecification) => /\/(walk|typed)[^/]*$/.test(moduleId);
    return [...sorted.filter(isWalk), ...sorted.filter((file) => !isWalk(file))];
  }
}

export default defineConfig({
  test: {
    sequence: { sequencer: WalksFirst },
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{app/src,practice-platform,tools}/**/*.test.{ts,tsx}'],
          maxWorkers,
          testTimeout: 30_000, // many talk to a practice platform, also on a busy machine
          expect: { poll: { timeout: 10_000, interval: 10 } },
        },
      },
      {
        test: {
          name: 'journeys',
          include: ['tests/*/*.journey.ts'],
          globalSetup: 'tools/build-before-journeys.mjs',
          maxWorkers,
          testTimeout: 60_000 * patience,
          hookTimeout: 60_000 * patience,
          expect: { poll: { timeout: 10_000 * patience, interval: 25 } },
        },
      },
    ],
  },
});
