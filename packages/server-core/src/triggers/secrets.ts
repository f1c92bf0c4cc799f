/*
 * Keeps a secret for a trigger in the credential store and uses it in two directions: to check the
 * signature of what comes in, and to sign in where a subscription connects. Reading for a check
 * turns a store failure into a missing secret, which the check answers with a refusal. Reading for
 * a connection throws instead when the store calls the secret foreign to the trigger's address.
 */
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { getCredentialManager } from '@velto/shared/credentials/manager';
import type { TriggerConfig } from '@velto/shared/protocol/automations';
import { serverOf } from '@velto/shared/utils/network/server-of';
import { EngineError, say } from '@velto/shared/i18n/say';
import { sessionLogger } from '../sessions/runtime-hooks.ts';

const ADDRESS_CHANGED = say('engine.triggerAddressChanged');

export type DeliveryHeaders = ReadonlyMap<string, string>;

/**
 * Reading, writing and deleting must build the same key, or a secret would be stored where nothing
 * looks for it.
 */
const credentialOf = (workspaceId: string, name: string) => ({ type: 'trigger_secret', workspaceId, name }) as const;

export async function readTriggerSecret(workspaceId: string, triggerId: string): Promise<string | undefined> {
  try {
    return (await getCredentialManager().get(credentialOf(workspaceId, triggerId)))?.value || undefined;
  } catch (error) {
    sessionLogger().warn('Could not read a trigger secret', { workspaceId, triggerId }, error);
    return undefined;
  }
}

/** What a connection to the trigger's own address signs in with. */
export function readSecretToSend(workspaceId: string, { id, url = '' }: TriggerConfig): string | undefined {
  const stored = getCredentialManager().getFor([serverOf(url)], credentialOf(workspaceId, id));
  if (stored === 'foreign') throw new EngineError(ADDRESS_CHANGED);
  return stored?.value;
}

/** Without a trigger, the secret belongs to the first server that it is sent to. */
export async function rotateTriggerSecret(
  workspaceId: string,
  triggerId: string,
  trigger?: TriggerConfig,
): Promise<string> {
  const value = randomBytes(32).toString('hex');
  // An empty list is still truthy, so a webhook secret is stored with an empty list of servers,
  // while without a trigger or a url the field is left out.
  const servers = trigger?.transport === 'webhook' ? [] : trigger?.url && [serverOf(trigger.url)];
  await getCredentialManager().set(credentialOf(workspaceId, triggerId), { value, ...(servers && { servers }) });
  return value;
}

export async function deleteTriggerSecret(workspaceId: string, triggerId: string): Promise<void> {
  try {
    await getCredentialManager().delete(credentialOf(workspaceId, triggerId));
  } catch (error) {
    sessionLogger().warn('Could not delete a trigger secret', { workspaceId, triggerId }, error);
  }
}

export async function verifySignature(
  { id, auth }: TriggerConfig,
  workspaceId: string,
  headers: DeliveryHeaders,
  body: Buffer,
): Promise<'unsigned' | 'verified' | 'invalid'> {
  if (!auth) return 'unsigned';
  if (!auth.header) {
    sessionLogger().warn('Trigger with an unusable "auth" refuses everything', { workspaceId, triggerId: id });
    return 'invalid';
  }
  const presented = headers.get(auth.header);
  if (!presented) return 'invalid';
  const secret = await readTriggerSecret(workspaceId, id);
  if (!secret) {
    sessionLogger().warn('Trigger asks for a signature but has no secret stored', { workspaceId, triggerId: id });
    return 'invalid';
  }
  // With the prefix "sha256=" the first 7 characters are cut off; a value that lacks the prefix is
  // compared as it is.
  const { prefix = '' } = auth;
  // In "HMAC 5d41…" a blank follows the prefix, which the dialog trims.
  const offered = Buffer.from(presented.startsWith(prefix) ? presented.slice(prefix.length).trim() : presented);
  // The HMAC covers the bytes as they came, because JSON that was parsed and written again could
  // differ in spacing and fail.
  const expected = Buffer.from(createHmac('sha256', secret).update(body).digest('hex'));
  // timingSafeEqual throws when the lengths differ, so they are compared first. The expected text
  // has 64 hex characters.
  return offered.length === expected.length && timingSafeEqual(offered, expected) ? 'verified' : 'invalid';
}
