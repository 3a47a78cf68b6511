/** Being allowed to search a folder doesn't open what the owner keeps closed further down. */
import { realPath } from '../../foundation/real-path.ts';
import { decide, requiresSeparateApproval } from '../../permissions/decision.ts';
import { readPolicy } from '../../permissions/policy-file.ts';
import { protectionOf } from '../../permissions/protected-places.ts';
import { matchesRule } from '../../permissions/rule-matching.ts';
import type { PolicyRequest } from '../../shared/records/permission.ts';

/** Each answer comes from the policy as it is at that moment. */
export interface VisitRule {
  mayVisit(path: string): boolean;
  /** The same answer for a plain file (no link) in a folder that may be visited, at a fraction of the cost. */
  mayVisitFile(path: string): boolean;
}

export function withinApproval(request: PolicyRequest, root: string): VisitRule {
  const approved = { ...request, path: realPath(root) };
  const approvedProtection = protectionOf(approved.path);

  function mayVisit(path: string): boolean {
    const visit = { ...approved, path };
    const verdict = decide(visit);
    if (verdict.decision === 'deny') return false;
    if (verdict.protected && verdict.protected !== approvedProtection) return false;
    return !requiresSeparateApproval(visit, approved);
  }

  /** Protected places and work folders are folders, so only a rule can tell a file from the folder it lies in. */
  function mayVisitFile(path: string): boolean {
    const visit = { ...approved, path };
    const { policy, failure } = readPolicy();
    if (failure) return false;
    const isNamed = policy.rules.some((rule) => rule.effect !== 'allow' && matchesRule(rule, visit));
    return !isNamed || mayVisit(path);
  }

  return { mayVisit, mayVisitFile };
}
