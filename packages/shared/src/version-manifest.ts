import { verify } from 'node:crypto';
import { z } from 'zod';
import { safeJsonParse } from './utils/disk/files.ts';
import { isLoopbackHost } from './utils/network/loopback.ts';

const ReleaseFileSchema = z.object({
  /** Such as "linux-x64", from `process.platform` and `process.arch`. */
  target: z.string(),
  url: z.string(),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
  size: z.number().int().positive(),
});

const VersionManifestSchema = z.object({
  version: z.string().regex(/^\d+\.\d+\.\d+/),
  files: z.array(ReleaseFileSchema),
});

export type ReleaseFile = z.infer<typeof ReleaseFileSchema>;
export type VersionManifest = z.infer<typeof VersionManifestSchema>;

const TIMEOUT_MS = 30_000;

/**
 * Reads what the feed offers. Whoever can change the feed could otherwise have any program installed, so its text must
 * carry a signature (`<url>.sig`, Ed25519 in base64) that belongs to the given public key.
 */
export async function readVersionManifest(url: string, publicKey: string): Promise<VersionManifest> {
  const [text, signature] = await Promise.all([fetchText(url), fetchText(`${url}.sig`)]);
  if (!verify(null, Buffer.from(text), publicKey, Buffer.from(signature.trim(), 'base64'))) {
    throw new Error('The signature of the version manifest is wrong');
  }
  return VersionManifestSchema.parse(safeJsonParse(text));
}

export function findReleaseFile(
  { files }: VersionManifest,
  target = `${process.platform}-${process.arch}`,
): ReleaseFile | undefined {
  return files.find((file) => file.target === target);
}

/** Downloads go over an encrypted line; only this machine itself may do without. */
export function assertSafeDownloadUrl(url: string): void {
  const { protocol, hostname } = new URL(url);
  if (protocol !== 'https:' && !(protocol === 'http:' && isLoopbackHost(hostname)))
    throw new Error(`Refused to download from ${url}`);
}

async function fetchText(url: string): Promise<string> {
  assertSafeDownloadUrl(url);
  const response = await fetch(url, { signal: AbortSignal.timeout(TIMEOUT_MS), redirect: 'error' });
  if (!response.ok) throw new Error(`${url} answered ${response.status}`);
  return response.text();
}
