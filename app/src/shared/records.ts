// Records that cross the bridge or come from the platform. A record names the fields we read; more may be there.

export interface Business {
  id: string;
  name: string;
}

export interface BusinessList {
  businesses?: Business[];
  /** Empty until the owner has chosen one. */
  selected: string;
}

export interface Account {
  id?: string;
  email?: string;
  full_name?: string;
  name?: string;
  plan?: string;
  plan_label?: string;
}

export type SessionState = { connected: boolean };
