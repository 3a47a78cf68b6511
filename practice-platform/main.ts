// Runs the practice platform as its own process. `--port N` replaces the usual port. `--folder PATH` stores the
// conversations in that folder, so that the next start has them again.
import { parseArgs } from 'node:util';
import { practicePort, startPracticePlatform } from './index.ts';
import { oldAppPort, startOldApplication } from './old-app/application.ts';

const { values } = parseArgs({
  options: { port: { type: 'string', default: String(practicePort) }, folder: { type: 'string' } },
});
const platform = await startPracticePlatform({ port: Number(values.port), folder: values.folder });
platform.addLargeBusiness();
platform.addSchool();
platform.addNewBusiness();
platform.addOtherBusinesses();
platform.addReadyWaiting();
platform.errandsEndThemselves(4000);
// the application for trying out “Rebuild an app”; its port is taken if another practice platform already runs it
const oldApplication = await startOldApplication({ port: oldAppPort }).catch(() => undefined);
if (oldApplication) (await platform.area('captures')).watch(oldApplication);
// Stopping ends all runs, so that what they have said so far is stored.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => void platform.stop().finally(() => process.exit()));
}
console.log(`Practice platform: ${platform.address}`);
