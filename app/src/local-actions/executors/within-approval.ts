/** Decides which files a search may read: permission for a folder doesn't cover what is closed to agents in it. */
import { dirname } from 'node:path';
import { isRealPath, realPath, rememberingPaths } from '../../foundation/real-path.ts';
import {
  decide,
  fileUseOf,
  openedByHand,
  protectionFor,
  requiresSeparateApproval,
} from '../../permissions/decision.ts';
import { fileGuard } from '../../permissions/guarded-files.ts';
import { readPolicy } from '../../permissions/policy-file.ts';
import { protectedBelow } from '../../permissions/protected-places.ts';
import { matchesRule } from '../../permissions/rule-matching.ts';
import type { PermissionPolicy, PolicyRequest } from '../../shared/records/permission.ts';

/**
 * Places that agents can never use without asking are looked up again after this time, because a link may have changed.
 */
const PLACES_TRUSTED_MS = 100;

/** Selects the paths that a search may visit, by the policy at that moment. */
export interface VisitRule {
  openFolders(places: string[]): ReadonlySet<string>;
  /** Selects plain files, not links, in folders that `openFolders` has selected. */
  openFiles(places: string[]): ReadonlySet<string>;
}

export function withinApproval(request: PolicyRequest, root: string): VisitRule {
  const approved = { ...request, path: realPath(root) };
  let approvedProtection: string | undefined;
  let known: ReturnType<typeof standingOfRoot> | undefined;

  /** Judges a single path. This takes as long as reading fifty files. */
  function mayVisit(path: string): boolean {
    const visit = { ...approved, path };
    const verdict = decide(visit);
    if (verdict.decision === 'deny') return false;
    if (verdict.protected && verdict.protected !== approvedProtection) return false;
    return !requiresSeparateApproval(visit, approved);
  }

  /**
   * Selects the paths that may be visited. Inside a permitted folder a path can only be closed by a link, a protected
   * place or a rule that names it. Only such paths are judged one by one, which is slow.
   */
  function openAmong(places: string[], kind: 'folders' | 'files'): ReadonlySet<string> {
    if (!places.length) return new Set();
    const { policy, failure } = readPolicy();
    if (failure) return new Set();
    const { isOpen, isProtected, closingRules } = currentStanding(policy);
    if (!isOpen) return new Set(places.filter(mayVisit));

    let real = places;
    if (kind === 'folders') real = places.filter(isRealPath);
    else if (closingRules.length) real = inRealFolders(places);
    const isNamed = (path: string) => closingRules.some((rule) => matchesRule(rule, { ...approved, path }));
    const likeRoot = new Set(
      rememberingPaths(real, () => real.filter((path) => !isProtected(path) && !isNamed(path))),
    );
    if (likeRoot.size === places.length) return likeRoot;
    return new Set(rememberingPaths([], () => places.filter((path) => likeRoot.has(path) || mayVisit(path))));
  }

  function currentStanding(policy: PermissionPolicy) {
    if (known?.policyText !== JSON.stringify(policy) || performance.now() - known.at > PLACES_TRUSTED_MS) {
      known = rememberingPaths([], () => standingOfRoot(policy));
    }
    return known;
  }

  function standingOfRoot(policy: PermissionPolicy) {
    approvedProtection ??= protectionFor(approved, policy);
    const isInProtectedPlace = protectedBelow(approved.path);
    const use = fileUseOf(approved.kind);
    const guardOf = use && fileGuard(openedByHand(approved, policy), use);
    return {
      policyText: JSON.stringify(policy),
      at: performance.now(),
      isOpen: mayVisit(approved.path),
      isProtected: (path: string) => isInProtectedPlace(path) || Boolean(guardOf?.(path)),
      // the owner has already answered an "ask" rule for the searched folder itself, by allowing the search
      closingRules: policy.rules.filter((rule) => rule.effect !== 'allow' && !matchesRule(rule, approved)),
    };
  }

  return {
    openFolders: (places) => openAmong(places, 'folders'),
    openFiles: (places) => openAmong(places, 'files'),
  };
}

function inRealFolders(files: string[]): string[] {
  const real = new Set([...new Set(files.map((file) => dirname(file)))].filter(isRealPath));
  return files.filter((file) => real.has(dirname(file)));
}
