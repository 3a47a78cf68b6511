/** A request that was refused by the barrier in the page of the app's own window. */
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
