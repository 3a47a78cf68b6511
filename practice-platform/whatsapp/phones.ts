// The phone numbers that owners have given for WhatsApp.

/** By owner id. */
export type Phones = Map<string, { phone: string; verified: boolean; proven?: number }>;

export const phonesAtStart = (): Phones => new Map();
