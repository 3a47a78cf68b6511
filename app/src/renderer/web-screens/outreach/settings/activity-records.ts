// Reads the platform's log of what the owner and the agents have tried to change or send.
import { asList, asNumber, asRecord, asText, texts } from '../../../screens/host/index.ts';

export type ActivityAttempt = ReturnType<typeof readAttempt>;

function readAttempt(value: unknown) {
  const { started_at, duration_ms, references } = asRecord(value);
  return {
    ...texts(
      value,
      ...(['id', 'operation', 'source', 'status', 'http_status', 'error_type', 'cause_type'] as const),
      ...(['client_request_id', 'owner_id'] as const),
    ),
    startedAt: asNumber(started_at) * 1000,
    duration: typeof duration_ms === 'number' ? duration_ms : undefined,
    references: Object.entries(asRecord(references)).map(([name, id]) => [name, asText(id)] as const),
  };
}

export const AREAS = ['email_queue', 'campaigns', 'deliveries', 'flows', 'external_events'] as const;

function readDiagnostics(value: unknown) {
  const record = asRecord(value);
  const mcp = asRecord(record.mcp_failures);
  return {
    areas: AREAS.map((area) => {
      const { available, count, items } = asRecord(record[area]);
      return {
        area,
        count: available === true ? asNumber(count) : undefined,
        items: asList(items).map((one) => texts(one, 'id', 'status', 'updated_at')),
      };
    }),
    mcp: {
      count: typeof mcp.count === 'number' ? mcp.count : undefined,
      items: asList(mcp.items).map((one) => ({
        ...texts(one, 'id', 'tool_name'),
        at: asNumber(asRecord(one).created_at) * 1000,
      })),
    },
  };
}

export function readActivity(answer: unknown) {
  const { attempts, next_before, diagnostics } = asRecord(answer);
  return {
    rows: asList(attempts).map(readAttempt),
    hasMore: Boolean(next_before),
    nextBefore: asText(next_before),
    diagnostics: diagnostics ? readDiagnostics(diagnostics) : undefined,
  };
}
