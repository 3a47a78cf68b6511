// Sentences for the refusals of a platform that has Google Drive switched off or not set up.
import { errorText, isKeyOf } from '../host/index.ts';
import { refusalOf } from './frame.ts';
import { t } from './words.ts';

const REFUSALS = {
  'Google Drive connector is disabled': 'googleDriveCard.disabled',
  'Google Drive OAuth is not configured': 'googleDriveCard.notConfigured',
  'Google Drive OAuth state secret is not configured': 'googleDriveCard.notConfigured',
} as const;

export const driveWhy = (fallback: string) => (failure: unknown) => {
  const refusal = refusalOf(failure);
  return isKeyOf(REFUSALS, refusal) ? t(REFUSALS[refusal]) : errorText(failure, fallback);
};
