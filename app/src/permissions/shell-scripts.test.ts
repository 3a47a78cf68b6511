import { expect, test } from 'vitest';
import { callsOneOf } from './shell-scripts.ts';

test.each([
  ['/usr/bin/OneDrive --synchronize', true],
  ['LC_ALL=C onedrive', true],
  ['cd shop && timeout 60 rclone -v bisync . office:shop', true],
  ['for each in *; do onedrive $each; done', true],
  ['find . -name "*.log" -exec onedrive {} +', true],
  ['bash -c "cd shop; onedrive"', true],
  ['cp offer.xlsx ~/OneDrive', false],
  ['cd ~/OneDrive && sed -i s/old/new/ prices', false],
  ['grep -r bisync notes', false],
  ['rclone copy . office:shop', false],
])('a program counts only where a command line calls it: %s', (command, isCalled) => {
  expect(callsOneOf(['onedrive', 'rclone bisync'], command)).toBe(isCalled);
});
