// Creates a self-signed certificate for "localhost" and 127.0.0.1, which Node can't.
import { createHash, generateKeyPairSync, sign, X509Certificate } from 'node:crypto';
import { DAY_MS } from '../../app/src/shared/durations.ts';

/** Encodes one value of a certificate: its type, its length, its content. */
function value(kind: number, ...parts: Buffer[]): Buffer {
  const content = Buffer.concat(parts);
  const { length } = content;
  const size =
    length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([kind, ...size]), content]);
}

const sequence = (...parts: Buffer[]) => value(0x30, ...parts);
const integer = (small: number) => value(0x02, Buffer.from([small]));
const identifier = (hex: string) => value(0x06, Buffer.from(hex, 'hex'));
const time = (ms: number) =>
  value(0x17, Buffer.from(new Date(ms).toISOString().replace(/^..|[-:T]|\.\d+/g, '')));

export function makeCertificate() {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const keyInfo = publicKey.export({ type: 'spki', format: 'der' });
  const ecdsaWithSha256 = sequence(identifier('2a8648ce3d040302'));
  const name = sequence(value(0x31, sequence(identifier('550403'), value(0x0c, Buffer.from('Practice')))));
  const hosts = sequence(value(0x82, Buffer.from('localhost')), value(0x87, Buffer.from([127, 0, 0, 1])));
  const signed = sequence(
    value(0xa0, integer(2)), // version 3
    integer(1),
    ecdsaWithSha256,
    name,
    sequence(time(Date.now() - DAY_MS), time(Date.now() + 30 * DAY_MS)),
    name,
    keyInfo,
    value(0xa3, sequence(sequence(identifier('551d11'), value(0x04, hosts)))), // the certificate's host names
  );
  const signature = value(0x03, Buffer.from([0]), sign('sha256', signed, privateKey));
  return {
    cert: new X509Certificate(sequence(signed, ecdsaWithSha256, signature)).toString(),
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }),
    /** Lets a browser accept this certificate and no other. */
    keyDigest: createHash('sha256').update(keyInfo).digest('base64'),
  };
}
