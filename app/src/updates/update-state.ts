/** Where updating stands. Only a loader can put a newer version in this one's place, and none starts the app. */
import { appVersion } from '../settings/build-identity.ts';
import type { UpdateStatus } from '../shared/records/update.ts';

export function updateStatus(): UpdateStatus {
  return {
    phase: 'unsupported',
    latest: '',
    update: null,
    error: '',
    progress: 0,
    last_check_at: '',
    required: false,
    min_supported: '',
    installer: null,
    install: null,
    supported: false,
    running_version: appVersion(),
    running_source: 'checkout',
    loader_version: 0,
    auto: true,
    skipped: '',
    last_failure: null,
  };
}
