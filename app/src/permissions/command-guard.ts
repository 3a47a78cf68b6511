import type { Finding } from '../shared/permission-records.ts';

export function dangerous(findings: readonly Finding[] = []): boolean {
  return findings.some(({ severity }) => severity === 'danger');
}
