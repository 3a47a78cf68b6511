/** What the barrier in the window's page tells of a request that it refused. */
export interface RefusedRequest {
  url: string;
  method: string;
  /** As the element names it: "xmlhttprequest", "main-frame", "ping", "websocket" and the like. */
  type: string;
  body: string;
  headerNames: string[];
  reason: string;
  /** It shows where the application writes. */
  contract: boolean;
}
