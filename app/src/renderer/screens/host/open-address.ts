import { isWebAddress } from '../../../shared/web-address.ts';
import { toast } from '../../controls/toast.ts';
import { qv2 } from '../../shared/qv2.ts';
import { errorText } from './failed-call.ts';

/**
 * Opens a web address or a path of the platform in the owner's browser. False for any other text, and after a failure,
 * which a toast reports.
 */
export async function openAddress(address: string): Promise<boolean> {
  try {
    const isOwnPath = /^\/(?!\/)/.test(address);
    if (isOwnPath) await qv2.screen.openWeb(address);
    if (!isWebAddress(address)) return isOwnPath;
    const answer = await qv2.openExternal(address);
    if (!answer.ok) throw new Error(answer.error || 'open failed');
    return true;
  } catch (failure) {
    toast(errorText(failure), 'error');
    return false;
  }
}
