// Sentences for the refusals of a platform that has Google Drive switched off or not set up.
import { errorText } from '../host/index.ts';
import { refusalOf } from './frame.ts';
import { t } from './words.ts';

const REFUSALS = {
  'Google Drive connector is disabled': 'googleDriveCard.disabled',
  'Google Drive OAuth is not configured': 'googleDriveCard.notConfigured',
  'Google Drive OAuth state secret is not configured': 'googleDriveCard.notConfigured',
} as const;

export const driveWhy = (fallback: string) => (failure: unknown) => {
  const refusal = refusalOf(failure);
  return Object.hasOwn(REFUSALS, refusal)
    ? t(REFUSALS[refusal as keyof typeof REFUSALS])
    : errorText(failure, fallback);
};
