/*
 * Carries shares to the viewer service over HTTP: POST stores a body and yields its id, PUT
 * replaces the content under that id, and DELETE ends it. New shares go to the configured address,
 * later calls to the origin taken from the share's own link. A refusing status is logged and
 * thrown as a message for the user.
 */
import { DEFAULT_VIEWER_URL, shareOriginOf, VIEWER_URL } from '@velto/shared/branding';
import { isRecord } from '@velto/shared/utils/is-record';
import { engineError, say } from '@velto/shared/i18n/say';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ShareBody } from './share-body.ts';

/** Less than a window waits for a session command, so that it hears the reason. */
const UPLOAD_LIMIT_MS = 100_000;
const REVOKE_LIMIT_MS = 15_000;
const TOO_LARGE: string = say('engine.share.tooLarge').words;

export interface Share {
  sharedId: string;
  sharedUrl?: string;
}

/** The calls of the service that stores shares. They throw what the user is to read. */
export class ShareViewer {
  readonly #url: string;

  constructor(url: string = VIEWER_URL) {
    this.#url = url;
  }

  assertSetUp(): void {
    if (this.#url === DEFAULT_VIEWER_URL) throw engineError('engine.share.notSetUp');
  }

  async create(body: ShareBody, tooLarge = TOO_LARGE): Promise<Required<Share>> {
    const response = await upload('POST', `${this.#url}/s/api`, body);
    // Status 413 means that the body is too large; the caller may give its own words for that, as
    // a chain does.
    await check(response, 'Share', response.status === 413 ? tooLarge : say('engine.share.uploadFailed').words);
    const answer: unknown = await response.json();
    const id = isRecord(answer) && answer.id;
    // A success without a usable id is a failure too, since the share could be neither opened nor
    // revoked.
    if (typeof id !== 'string' || !id) throw engineError('engine.share.uploadFailed');
    return { sharedId: id, sharedUrl: `${this.#url}/s/${encodeURIComponent(id)}` };
  }

  async update(share: Share, body: ShareBody): Promise<void> {
    const response = await upload('PUT', addressOf(share), body);
    await check(response, 'Update', response.status === 413 ? TOO_LARGE : say('engine.share.updateFailed').words);
    // Nobody reads this body, so it is cancelled to free the connection.
    await response.body?.cancel();
  }

  async revoke(share: Share, limitMs = REVOKE_LIMIT_MS): Promise<void> {
    const response = await fetch(addressOf(share), { method: 'DELETE', signal: AbortSignal.timeout(limitMs) });
    // Gone already, as an expired one is.
    if (response.status === 404 || response.status === 410) return void (await response.body?.cancel());
    await check(response, 'Revoke', say('engine.share.revokeFailed').words);
    await response.body?.cancel();
  }
}

/**
 * Uses the origin of the link, so that a share made under an earlier viewer address can still be
 * updated and revoked.
 */
const addressOf = ({ sharedId, sharedUrl }: Share) =>
  `${shareOriginOf(sharedUrl)}/s/api/${encodeURIComponent(sharedId)}`;

/**
 * Rejects only when the network fails or time runs out. A refusal resolves like a success, so
 * callers have to pass the response to `check`.
 */
function upload(method: string, address: string, body: ShareBody): Promise<Response> {
  const headers = { 'Content-Type': 'application/json' };
  return fetch(address, { method, headers, body: JSON.stringify(body), signal: AbortSignal.timeout(UPLOAD_LIMIT_MS) });
}

async function check(response: Response, call: string, failure: string): Promise<void> {
  if (response.ok) return;
  sessionLogger().error(`${call} failed with status ${response.status}`);
  await response.body?.cancel();
  throw new Error(failure);
}
