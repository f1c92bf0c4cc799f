import { type EngineText, say } from '@velto/shared/i18n/say';
import type { RemoteServerConfig } from '@velto/shared/protocol/connection';
import { messageOf } from '@velto/shared/utils/message-of';
import { isClearOverNetwork } from '../../../shared/server-url.ts';
import { mainLog } from '../../logger/index.ts';
import { openSecureSocket, UntrustedCertificateError } from './secure-socket.ts';

/** The one server whose clients all windows of this run are. */
export interface NamedServer extends Pick<RemoteServerConfig, 'url' | 'token'> {
  /** For the first window; empty when its user is to choose. */
  workspaceId: string;
  /** Why no window connects to it, which the windows say. */
  refusal?: EngineText;
}

/** Undefined unless the user named one. */
export function readNamedServer({ VELTO_SERVER_URL: given, ...env }: NodeJS.ProcessEnv): NamedServer | undefined {
  if (!given) return undefined;
  const url = URL.parse(given.trim())?.href.replace(/^http/, 'ws') ?? '';
  const named = { url, token: env['VELTO_SERVER_TOKEN'] ?? '', workspaceId: env['VELTO_WORKSPACE_ID'] ?? '' };
  if (!/^wss?:/.test(url)) return { ...named, refusal: say('engine.server.noAddress', { url: given }) };
  return isClearOverNetwork(url) ? { ...named, refusal: say('engine.server.clearText') } : named;
}

/**
 * Nobody is asked about the certificate of a server that was named for a run. When no authority vouches for it, its
 * first key is kept: whoever shows another one under the same name later gets no token.
 */
export async function trustAtFirst({ url }: Pick<NamedServer, 'url'>): Promise<void> {
  if (!url.startsWith('wss:')) return;
  try {
    await tryLine(url).catch((error: unknown) => {
      if (!(error instanceof UntrustedCertificateError) || error.certificate.hasChanged) throw error;
      return tryLine(url, error.certificate.fingerprint);
    });
  } catch (error) {
    mainLog.error(`[remote] No line to ${url}:`, messageOf(error));
  }
}

const tryLine = async (...address: Parameters<typeof openSecureSocket>) =>
  (await openSecureSocket(...address)).destroy();
