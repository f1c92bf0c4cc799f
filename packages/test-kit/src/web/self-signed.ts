/*
 * Builds an X.509 certificate by nesting DER values, each a tag, a length and its content. A fresh
 * key signs the inner part, and Node then parses the outer whole and gives it back as PEM.
 */
import { generateKeyPairSync, sign, X509Certificate } from 'node:crypto';

function der(tag: number, ...parts: Buffer[]): Buffer {
  const body = Buffer.concat(parts);
  const { length } = body;
  // Short lengths take one byte and longer ones a prefix: 100 is `[100]`, 200 is `[0x81, 200]` and
  // 300 is `[0x82, 1, 44]`. Two bytes reach up to 65,535.
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.from([tag, ...size]), body]);
}

const sequence = (...parts: Buffer[]) => der(0x30, ...parts);
const oid = (hex: string) => der(0x06, Buffer.from(hex, 'hex'));
const time = (text: string) => der(0x17, Buffer.from(text));

const ECDSA_WITH_SHA256 = sequence(oid('2a8648ce3d040302'));
const NAME = sequence(der(0x31, sequence(oid('550403'), der(0x0c, Buffer.from('Velto test')))));
const VERSION_3 = der(0xa0, der(0x02, Buffer.from([2])));

/** A certificate for these hosts, made anew for each run: Node can read one, but has no way to write one. */
export function makeSelfSigned(hosts: readonly string[]): { key: string; cert: string } {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const altNames = sequence(oid('551d11'), der(0x04, sequence(...hosts.map((host) => der(0x82, Buffer.from(host))))));
  // `NAME` stands twice, as issuer and as subject, because the certificate vouches for itself.
  const signed = sequence(
    VERSION_3,
    der(0x02, Buffer.from([1])),
    ECDSA_WITH_SHA256,
    NAME,
    sequence(time('200101000000Z'), time('491231000000Z')),
    NAME,
    publicKey.export({ type: 'spki', format: 'der' }),
    der(0xa3, sequence(altNames)),
  );
  // Covers the exact bytes of `signed`, so those same bytes have to go into the certificate.
  const signature = der(0x03, Buffer.from([0]), sign('sha256', signed, privateKey));
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: new X509Certificate(sequence(signed, ECDSA_WITH_SHA256, signature)).toString(),
  };
}
