/*
 * Takes a raw delivery from a webhook or a subscription and hands it to the session engine as an
 * event, or answers why not. The checks run in a set order: trigger, size, signature, parsing,
 * then repeats, so nothing is parsed or noted for a delivery that is refused earlier. The ids
 * already seen sit in one map of this process, shared by all workspaces and triggers, and are gone
 * after a restart. Refusals come back as values, while an error thrown by the engine passes
 * through to the caller.
 */
import { hash } from 'node:crypto';
import type { ExternalEventInput } from '@velto/shared/automations/events';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import type { TriggerConfig, TriggerTransport } from '@velto/shared/protocol/automations';
import { isRecord } from '@velto/shared/utils/is-record';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import { type DeliveryHeaders, verifySignature } from './secrets.ts';
import { findEnabledTrigger } from './triggers-file.ts';

export const MAX_EXTERNAL_BODY_BYTES = 1024 * 1024;

const DEDUPE_WINDOW_MS = 600_000;
const DEDUPE_MAX_ENTRIES = 1000;
const DELIVERY_ID_HEADERS = ['x-delivery-id', 'x-github-delivery', 'webhook-id'];

/** All that the outside gets of the session engine. */
export interface ExternalEventSink {
  emitExternalEvent(workspaceId: string, input: ExternalEventInput): Promise<boolean>;
}

export interface ExternalDeliveryRequest {
  sessionManager: ExternalEventSink;
  /** Or its name. */
  workspaceId: string;
  triggerId: string;
  transport: TriggerTransport;
  headers: DeliveryHeaders;
  rawBody: Buffer | string;
  requireSignature?: boolean;
}

export type DeliveryRefusal = 'unknown-trigger' | 'too-large' | 'unsigned-trigger' | 'bad-signature' | 'unparseable';

export type ExternalDeliveryOutcome =
  | { ok: false; reason: DeliveryRefusal }
  | { ok: true; verified: boolean; duplicate: boolean; delivered: boolean };

/** The one way by which anything from outside becomes an event. */
export async function deliverExternalEvent(request: ExternalDeliveryRequest): Promise<ExternalDeliveryOutcome> {
  const { sessionManager, triggerId, transport, headers, rawBody } = request;
  const workspace = getWorkspaceByNameOrId(request.workspaceId);
  const trigger = workspace && findEnabledTrigger(workspace, triggerId);
  // A delivery that comes by webhook needs a webhook trigger, so one meant for polling or a stream
  // can't be fired over HTTP.
  if (!trigger || (transport === 'webhook' && trigger.transport !== 'webhook')) {
    return { ok: false, reason: 'unknown-trigger' };
  }
  const place = { workspaceId: workspace.id, triggerId };
  const refuse = (reason: DeliveryRefusal, what: string) => {
    sessionLogger().warn(`Refused ${what}`, place);
    return { ok: false, reason } as const;
  };
  // The limit counts bytes, and a string can take more bytes than it has characters. A body of
  // exactly 1048576 bytes passes, one of 1048577 doesn't.
  const body = typeof rawBody === 'string' ? Buffer.from(rawBody) : rawBody;
  if (body.length > MAX_EXTERNAL_BODY_BYTES) return refuse('too-large', 'an oversized delivery');
  if (request.requireSignature && !trigger.auth) {
    return refuse('unsigned-trigger', 'an unsigned delivery on the local route or from a web page');
  }
  const verdict = await verifySignature(trigger, workspace.id, headers, body);
  if (verdict === 'invalid') return refuse('bad-signature', 'a delivery whose signature did not check out');
  const data = parseData(body);
  if (!data) return { ok: false, reason: 'unparseable' };

  const verified = verdict === 'verified';
  // The first header in the list with a non-empty value wins. Without one the delivery has no id,
  // and is passed on however often it comes.
  const deliveryId = DELIVERY_ID_HEADERS.map((name) => headers.get(name)).find(Boolean);
  // Only now, or a forger could use up the id of a true delivery.
  if (deliveryId && isRepeat(`${workspace.id}::${triggerId}::${deliveryId}`)) {
    sessionLogger().info('Ignored a repeated delivery', place);
    return { ok: true, verified, duplicate: true, delivered: false };
  }
  const type = resolveEventType(trigger, headers, data);
  const event = { trigger: triggerId, transport, type, verified, deliveryId, data };
  const delivered = await sessionManager.emitExternalEvent(workspace.id, event);
  return { ok: true, verified, duplicate: false, delivered };
}

const firstSeen = new Map<string, number>();

/** Whether the key came before, a short while ago; notes it otherwise. */
export function isRepeat(key: string, now = Date.now()): boolean {
  // A repeat doesn't renew its time, so the window runs from the first sight: an id seen at 0
  // still counts at 600000 ms and is forgotten at 600001.
  for (const [old, time] of firstSeen) if (now - time > DEDUPE_WINDOW_MS) firstSeen.delete(old);
  // Senders choose the ids, and their length.
  const digest = hash('sha256', key);
  if (firstSeen.has(digest)) return true;
  // A Map keeps insertion order, so the first key is the oldest. One goes out for each new one,
  // and the size stays at 1000 or less.
  if (firstSeen.size >= DEDUPE_MAX_ENTRIES) firstSeen.delete(firstSeen.keys().next().value!);
  firstSeen.set(digest, now);
  return false;
}

function parseData(body: Buffer): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(body.toString('utf8'));
    // The later steps read from an object, so a bare value is wrapped: 42 becomes { body: 42 }. An
    // empty body is not JSON and ends as undefined.
    return isRecord(value) ? value : { body: value };
  } catch {
    return undefined;
  }
}

/** Some services name the kind in a header and what happened in the body, as in "issues.opened". */
function resolveEventType(trigger: TriggerConfig, headers: DeliveryHeaders, data: object): string | undefined {
  const { typeHeader, typePath } = trigger;
  const found = [typeHeader && headers.get(typeHeader), typePath && readPath(data, typePath)];
  // A missing part leaves no stray dot: "issues" alone stays "issues", and with neither part the
  // type is undefined.
  return found.filter(Boolean).join('.') || undefined;
}

function readPath(data: object, path: string): string | undefined {
  let value: unknown = data;
  for (const name of path.split('.')) {
    // Only own properties count, so a path such as "constructor" finds nothing inherited. Array
    // positions work too, as in "items.0.kind".
    if (typeof value !== 'object' || value === null || !Object.hasOwn(value, name)) return undefined;
    value = Reflect.get(value, name);
  }
  // An object, an array or null gives no type, while 7 becomes "7" and false becomes "false".
  return typeof value === 'object' ? undefined : String(value);
}
