/** Encrypts with a key that the operating system keeps for this user. */
export interface SecretStorage {
  available(): boolean;
  encrypt(text: string): Buffer;
  /** Throws when the bytes were not encrypted with this key. */
  decrypt(bytes: Buffer): string;
}
