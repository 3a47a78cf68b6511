/** A request of the captured application that `barrier.ts` has refused. */
export interface RefusedRequest {
  url: string;
  method: string;
  /** The request's type as the browser names it: "xmlhttprequest", "main-frame", "ping", "websocket" and others. */
  type: string;
  body: string;
  headerNames: string[];
  reason: string;
  /** Whether the request shows how the application saves data. */
  contract: boolean;
}
