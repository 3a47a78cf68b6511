/** A request that the barrier in the window's page refused. */
export interface RefusedRequest {
  url: string;
  method: string;
  /** As the browser names it, such as "xmlhttprequest", "main-frame", "ping" or "websocket". */
  type: string;
  body: string;
  headerNames: string[];
  reason: string;
  /** Whether the request shows how the application saves data. */
  contract: boolean;
}
