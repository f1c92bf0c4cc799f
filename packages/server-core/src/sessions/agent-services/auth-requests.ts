/*
 * Carries a source's sign-in from the agent's request to the turn that follows its outcome. A
 * request becomes a pending card in the chat and ends the turn. A typed secret is checked against
 * the card and saved, while a browser sign-in has its source checked before it starts. Success,
 * failure and cancellation all end in `completeAuthRequest`, which closes the card and resumes the
 * agent with a sentence about the outcome. Each step finds the card by its request id and goes on
 * only while it is pending.
 */
import type { Message } from '@velto/core/index';
import type { AuthRequest, CredentialResponse, SourceAuthResult } from '@velto/shared/protocol/sessions';
import { receiversOf } from '@velto/session-tools-core/source-helpers';
import { getSourceCredentialManager } from '@velto/shared/sources/credential-manager';
import { maskedWord } from '@velto/shared/sources/inline-secrets';
import { loadSourceOrThrow } from '@velto/shared/sources/storage';
import type { LoadedSource } from '@velto/shared/sources/types';
import { mayReceive } from '@velto/shared/utils/network/server-of';
import { EngineError, say, tellFailure } from '@velto/shared/i18n/say';
import { sessionLogger } from '../runtime-hooks.ts';
import { createMessage } from '../records/message-records.ts';
import { handOff } from '../turns/interruptions.ts';
import type { SessionTurns } from '../turns/session-turns.ts';
import type { ManagedSession } from '../types.ts';

const ADDRESS_CHANGED = say('engine.source.addressChangedMeanwhile');

/**
 * Keyed by the type of request, so a new type without a wording does not compile.
 */
const DESCRIPTIONS: Record<AuthRequest['type'], string> = {
  credential: 'Authentication required for',
  oauth: 'OAuth authentication for',
  'oauth-google': 'Sign in with Google for',
  'oauth-slack': 'Sign in with Slack for',
  'oauth-microsoft': 'Sign in with Microsoft for',
};

/**
 * Type `oauth-slack` and the name `Team` give "Sign in with Slack for Team", which becomes the
 * text of the card.
 */
export const getAuthRequestDescription = ({ type, sourceName }: AuthRequest) => `${DESCRIPTIONS[type]} ${sourceName}`;

/**
 * The agent gets this text as the message that starts its next turn. `cancelled` counts only
 * without success, and an empty error is replaced by the general wording.
 */
export function formatAuthResultMessage(result: SourceAuthResult): string {
  const { sourceSlug, success, cancelled, error, email, workspace } = result;
  if (!success && cancelled) return `Authentication cancelled for ${sourceSlug}.`;
  if (!success) return `Authentication failed for ${sourceSlug}: ${error || say('engine.unknown.error').words}`;
  const sentences = [
    `Authentication completed for ${sourceSlug}.`,
    email && `Signed in as ${email}.`,
    workspace && `Connected to workspace: ${workspace}.`,
    'Credentials have been saved.',
  ];
  // Drops the sentences whose email or workspace is missing, so that no gaps are left between the
  // others.
  return sentences.filter(Boolean).join(' ');
}

/** People write keys into addresses, and the card stays in the chat's file. */
const withoutKeys = ({ sourceUrl, otherReceivers, ...request }: AuthRequest): AuthRequest => ({
  ...request,
  sourceUrl: sourceUrl && maskedWord(sourceUrl),
  otherReceivers: otherReceivers?.map(maskedWord),
});

/**
 * The card must hold all that a later answer needs: the id and status to find it, the mode to read
 * the typed fields, and the addresses to compare with the source. Pass a request whose addresses
 * are already masked, since they are copied as they are.
 */
function toCard(request: AuthRequest): Message {
  return createMessage('auth-request', getAuthRequestDescription(request), {
    authRequestId: request.requestId,
    authRequestType: request.type,
    authSourceSlug: request.sourceSlug,
    authSourceName: request.sourceName,
    authStatus: 'pending',
    authCredentialMode: request.mode,
    authLabels: request.labels,
    authDescription: request.description,
    authHint: request.hint,
    authHeaderName: request.headerName,
    authHeaderNames: request.headerNames,
    authSourceUrl: request.sourceUrl,
    authOtherReceivers: request.otherReceivers,
    authPasswordRequired: request.passwordRequired,
  });
}

/**
 * Turns the typed fields into the one string that is stored. In `basic` mode a password may be
 * missing: the user `ann` alone gives {"username":"ann","password":""}. Without a username the
 * result is empty, which `store` reports as no credential.
 */
function typedValue({ authCredentialMode: mode }: Message, response: CredentialResponse): string | undefined {
  const { value, username, password = '', headers } = response;
  if (mode === 'basic') return username && JSON.stringify({ username, password });
  return mode === 'multi-header' ? headers && JSON.stringify(headers) : value;
}

/** An agent asks for a sign-in: its turn ends with a card, and the outcome starts the next one. */

export function authRequested(engine: SessionTurns, session: ManagedSession, given: AuthRequest): void {
  // Masked first, because the card, the pending request and the event below all use this copy.
  const request = withoutKeys(given);
  sessionLogger().info(`Auth request in session ${session.id}: ${request.type} for ${request.sourceSlug}`);
  // Comes before the new card is added, so that the new one is not cancelled with the old ones.
  engine.requests.cancelOpenSignIns(session);
  const message = toCard(request);
  // The card is in the session before the turn is handed off and before the event announces it, so
  // whoever reacts to either finds it there.
  void engine.history.tellWhenSaved(session, () => {
    session.messages.push(message);
    session.pendingAuthRequest = request;
    handOff(engine, session, 'auth_request');
    engine.signals.raise('needsUser', session, 'awaiting-auth');
    engine.events.emit(session, 'auth_request', { message, request });
  });
}

/** The card counts, not the memory: it can be answered after a restart, and only once. */
function openCard(engine: SessionTurns, id: string, requestId: string) {
  const session = engine.sessions.get(id);
  // The card is looked for in the messages, so these have to be loaded first, as after a restart.
  if (session) engine.history.ensureLoaded(session);
  const card = session?.messages.find((one) => one.authRequestId === requestId && one.authStatus === 'pending');
  if (!card) sessionLogger().warn(`No pending auth request ${requestId} in session ${id}`);
  return session && card && { session, card };
}

/** False when the card waits for no such answer. */
export async function respondToCredential(
  engine: SessionTurns,
  id: string,
  requestId: string,
  response: CredentialResponse,
): Promise<boolean> {
  const { session, card } = openCard(engine, id, requestId) ?? {};
  // Cancelling works for each type of card, a typed secret only for `credential`. An `oauth` card
  // that gets a value is left pending.
  if (!session || !card || (!response.cancelled && card.authRequestType !== 'credential')) return false;
  // `store` returns its failures instead of throwing them, so the card is also closed and the
  // agent told when saving fails. The answer is then still true: the card has taken it.
  const outcome = response.cancelled ? { success: false, cancelled: true } : await store(session, card, response);
  await completeAuthRequest(engine, id, { requestId, sourceSlug: card.authSourceSlug ?? '', ...outcome });
  return true;
}

/** Before the browser opens for a card. Its refusal closes the card, so that the agent can ask anew. */
export async function requireUnchangedSource(
  engine: SessionTurns,
  id: string,
  requestId: string,
  source: LoadedSource,
): Promise<void> {
  const { card } = openCard(engine, id, requestId) ?? {};
  // Without a pending card there is nothing to compare, and the call returns as it does for an
  // unchanged source.
  if (!card || isNamedOn(card, source)) return;
  const { slug: sourceSlug } = source.config;
  // The card is closed before the error is thrown, so the agent learns of the refusal and the
  // caller still stops.
  await completeAuthRequest(engine, id, { requestId, sourceSlug, ...tellFailure(ADDRESS_CHANGED) });
  throw new EngineError(ADDRESS_CHANGED);
}

/** Settles when the outcome is stored; the turn that it starts reports by events. */
export async function completeAuthRequest(engine: SessionTurns, id: string, result: SourceAuthResult): Promise<void> {
  const { requestId, sourceSlug, success } = result;
  // Looked up anew, since time may have passed while a secret was saved. If the card is no longer
  // pending, this outcome is dropped and starts no second turn.
  const { session, card } = openCard(engine, id, requestId) ?? {};
  if (!session || !card) return;
  const { requests, sources, inbox } = engine;
  requests.closeSignIn(session, card, result);
  // Enabling is awaited before the agent resumes, so that its next turn begins with the source
  // enabled. A failure or a cancellation skips this block, but resumes the agent all the same.
  if (success) {
    sources.signedIn(session, sourceSlug);
    session.agent?.markSourceUnseen?.(sourceSlug);
    await sources.enable(session, sourceSlug);
  }
  await inbox.resume(session, { message: formatAuthResultMessage(result), purpose: 'answer' });
}

/** The user gives the secret to the servers that the card names. */
function isNamedOn({ authSourceUrl, authOtherReceivers = [] }: Message, { config }: LoadedSource): boolean {
  const receivers = receiversOf(config);
  // A missing address becomes an empty list, which `flat` removes: no address and the receiver `b`
  // give just `b`. A source that sends to no server fits only a card that names none.
  const named = [authSourceUrl ?? [], authOtherReceivers].flat();
  return receivers.length > 0 ? mayReceive(receivers, named) : named.length === 0;
}

async function store({ workspace }: ManagedSession, card: Message, response: CredentialResponse) {
  try {
    // The source is read again when the answer comes, so a change made while the card was open is
    // noticed. The comparison precedes any saving, and a changed address stores nothing.
    const source = loadSourceOrThrow(workspace.rootPath, card.authSourceSlug ?? '');
    if (!isNamedOn(card, source)) throw new EngineError(ADDRESS_CHANGED);
    const value = typedValue(card, response);
    if (!value) throw new Error('No credential was entered');
    // A stdio source keeps its secrets by name, so it gets the typed headers as they are and not
    // the single string.
    if (source.config.mcp?.transport === 'stdio') {
      await getSourceCredentialManager().saveEnvSecrets(source, response.headers ?? {});
    } else {
      const { keepTypedKey } = await import('@velto/shared/agent/session-tools/typed-key');
      await keepTypedKey(source, value);
    }
    return { success: true };
  } catch (error) {
    sessionLogger().error('Failed to save credentials:', error);
    return tellFailure(error);
  }
}
