import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { getCredentialManager } from '../credentials/manager.ts';
import { hideSecrets, inEachSpelling, secretsOf } from '../mcp/quoted-secrets.ts';
import type { BundleFile } from '../sessions/bundles/bundle-types.ts';
import { isOpenName, isSecretName } from '../sources/open-words.ts';
import { loadSourceConfig } from '../sources/storage.ts';
import { isRecord } from '../utils/is-record.ts';
import { getRecordsPath, listRecords } from '../workspaces/records.ts';

/** A shorter one is also found in ordinary words. */
const SHORTEST = 6;
/** Nobody writes larger ones by hand, and to look through them takes long. */
const LARGEST_FILE = 2 ** 20;

const PUBLIC_PART = /^(?:username|client_?id)$/i;

/** Some are several in one JSON text, such as a name with its password. */
function partsOf(value: string): string[] {
  try {
    const parts: unknown = JSON.parse(value);
    if (!isRecord(parts)) return [value];
    return Object.entries(parts).flatMap(([name, part]) =>
      typeof part === 'string' && !PUBLIC_PART.test(name) ? part : [],
    );
  } catch {
    return [value];
  }
}

/** "GIT_AUTHOR_NAME" sounds like one. */
const holdsSecret = (name: string): boolean => isSecretName(name) && !isOpenName(name);

async function readStored(): Promise<string[]> {
  const store = getCredentialManager();
  const stored = await Promise.all((await store.list()).map((id) => store.get(id).catch(() => null)));
  return stored
    .flatMap((one) => [one?.value, one?.refreshToken, one?.idToken, one?.clientSecret, one?.awsSessionToken])
    .flatMap((value) => (value ? partsOf(value) : []));
}

/** All that this installation keeps, hands to agents and connectors, or finds written into a connector's settings. */
export async function readKnownSecrets(root: string): Promise<string[]> {
  const inherited = Object.entries(process.env).flatMap(([name, value]) => (value && holdsSecret(name) ? value : []));
  const sources = existsSync(getRecordsPath(root, 'source')) ? listRecords(root, 'source') : [];
  const written = sources.flatMap((slug) => secretsOf(loadSourceConfig(root, slug)?.mcp ?? {}));
  const all = [...(await readStored().catch(() => [])), ...inherited, ...written];
  return inEachSpelling(all.filter((secret) => secret.length >= SHORTEST && !isAbsolute(secret)));
}

/** The file as it is unless it quotes one of them. */
export function withoutKnownSecrets(file: BundleFile, secrets: readonly string[]): BundleFile {
  if (file.size > LARGEST_FILE) return file;
  // One character for each byte, so that all others stay as they are, whatever the file is.
  const content = Buffer.from(file.contentBase64, 'base64').toString('latin1');
  const open = hideSecrets(
    content,
    secrets.map((secret) => Buffer.from(secret).toString('latin1')),
  );
  if (open === content) return file;
  const bytes = Buffer.from(open, 'latin1');
  return { ...file, contentBase64: bytes.toString('base64'), size: bytes.length };
}
