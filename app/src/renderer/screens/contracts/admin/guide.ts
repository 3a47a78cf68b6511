// The guide for calling the contracts API from another system. Its examples work once the key is filled in.
import { h } from '../../kits/making/index.ts';
import { t } from '../words.ts';

/** `site` is the platform's own address. */
export function guide(site: string): HTMLElement {
  const base = `${site}/api/contracts/v1`;
  const code = (...lines: string[]) => h('pre.ns-code', { dir: 'ltr', tabIndex: 0 }, lines.join('\n'));
  const part = (title: string, ...content: (Node | string)[]) => [
    h('h4', t(title)),
    content.map((one) => (typeof one === 'string' ? h('p', t(one)) : one)),
  ];
  const KEY = `-H "Authorization: Bearer $KEY"`;

  return h(
    'section.ns-card.ns-stack.ct-guide',
    h('h3', t('Guide and examples')),
    part(
      'Authentication',
      'Send the key with every request, from your server only. Never in a browser or public page.',
      code('Authorization: Bearer qvc_...'),
    ),
    part(
      'What a template contains',
      code(
        `curl ${KEY} \\`,
        `  "${base}/templates"`,
        '',
        '{"templates": [{"id": "ctp_...", "name": "Monthly delivery",',
        '  "fields": [{"id": "...", "label": "Full name", "type": "text", "required": true}]}]}',
      ),
    ),
    part(
      'Create a contract and a signing link',
      'Fill only what you want, by field id or exact label. The signer fills the rest. Fields in locked cannot be changed. external_ref is your own id and comes back in every response. Idempotency-Key prevents a duplicate on retry.',
      code(
        `curl -X POST ${KEY} \\`,
        `  -H "Content-Type: application/json" -H "Idempotency-Key: order-1024" \\`,
        `  "${base}/templates/ctp_.../envelopes" -d '{`,
        '  "values": {"Full name": "Dana Cohen", "Price": "1450"},',
        '  "locked": ["Price"],',
        '  "recipient": {"name": "Dana Cohen", "email": "dana@example.com"},',
        `  "external_ref": "order-1024", "send_email": false, "expires_days": 30}'`,
        '',
        '{"id": "cev_...", "reference": "QV-000123", "status": "sent", "external_ref": "order-1024",',
        ` "signing_url": "${site}/sign#token=..."}`,
      ),
      'With send_email: true the recipient also gets an email invitation. Templates with one signer are supported for now.',
    ),
    part(
      'Read contracts',
      code(
        `curl ${KEY} "${base}/envelopes?status=completed&since=2026-01-01T00:00:00Z"`,
        `curl ${KEY} "${base}/envelopes/cev_..."`,
      ),
    ),
    part(
      'Download the signed document',
      code(`curl ${KEY} -o signed.pdf "${base}/envelopes/cev_.../documents/cdf_..."`),
    ),
    part(
      'Receive and verify the webhook',
      'When all signers finish, a POST goes to your address. Verify the signature with the verification secret and return 2xx. A failure is retried, so deduplicate by X-Contract-Event. If nothing may be missed, also read the contract list periodically with since.',
      code(
        'POST https://crm.company.example/contracts',
        'X-Contract-Event: cev_...',
        'X-Contract-Timestamp: 1767225600',
        'X-Contract-Signature: v1=5f2b...',
        '',
        '{"id": "cev_...", "type": "contract.completed", "version": 1, "data": {...}}',
      ),
      code(
        'import hashlib, hmac',
        '',
        'def is_genuine(secret, timestamp, raw_body, signature):',
        '    signed = timestamp.encode() + b"." + raw_body',
        '    digest = hmac.new(secret.encode(), signed, hashlib.sha256).hexdigest()',
        '    return hmac.compare_digest("v1=" + digest, signature)',
      ),
      'Names, emails and answers are in the message only if you enable that in the webhook settings. You can always read them through the API with your key.',
    ),
    part(
      'Errors and security',
      code('401 · 403 · 404 · 400 · 429'),
      "A key acts with its creator's permissions. Remove that person from the workspace and it stops working.",
      'A key is shown once and we keep only its fingerprint. If one leaks, revoke it here and make a new one.',
      'Up to 1,000 new contracts an hour per key.',
    ),
  );
}
