/*
 * Reads the settings of an update feed and writes the manifest that describes an archive, with an
 * Ed25519 signature in a file beside it. The archive must be complete by then, since its hash and
 * size are taken from its bytes.
 */
import { createHash, createPublicKey, sign } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { assertSafeDownloadUrl, type VersionManifest } from '@velto/shared/version-manifest';

export interface Feed {
  url: string;
  publicKey: string;
  privateKey: string;
}

export function readFeedSettings({ VELTO_UPDATE_FEED, VELTO_UPDATE_KEY_FILE }: NodeJS.ProcessEnv): Feed | undefined {
  if (!VELTO_UPDATE_FEED) return undefined;
  if (!VELTO_UPDATE_KEY_FILE) throw new Error('A feed needs VELTO_UPDATE_KEY_FILE, a private Ed25519 key');
  assertSafeDownloadUrl(VELTO_UPDATE_FEED);
  const privateKey = readFileSync(VELTO_UPDATE_KEY_FILE, 'utf8');
  // Derived from the private key, so the two cannot be mismatched by a wrong setting.
  const publicKey = createPublicKey(privateKey).export({ type: 'spki', format: 'pem' }).toString();
  return { url: VELTO_UPDATE_FEED, publicKey, privateKey };
}

/** Writes the signed manifest beside the archive. What it names for other targets of this version stays. */
export function writeManifest(feed: Feed, version: string, target: string, archive: string): void {
  const path = join(dirname(archive), basename(new URL(feed.url).pathname));
  const before = existsSync(path) ? (JSON.parse(readFileSync(path, 'utf8')) as VersionManifest) : undefined;
  // A manifest of another version is dropped whole. For the same version only this target's entry
  // is replaced, so a second run adds no duplicate.
  const others = before?.version === version ? before.files.filter((file) => file.target !== target) : [];
  const bytes = readFileSync(archive);
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  const file = { target, url: new URL(basename(archive), feed.url).href, sha256, size: bytes.length };
  const text = JSON.stringify({ version, files: [...others, file] } satisfies VersionManifest, null, 2);
  writeFileSync(path, text);
  // Signs the very text that was written, so that even a change of spaces in the file breaks the
  // signature.
  writeFileSync(`${path}.sig`, sign(null, Buffer.from(text), feed.privateKey).toString('base64'));
}
