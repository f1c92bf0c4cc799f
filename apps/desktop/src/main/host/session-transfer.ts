import type { SessionManager } from '@velto/server-core/engines/session-manager';
import type { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import type { Workspace } from '@velto/shared/config/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { ImportSessionResult, RemoteSessionTransferPayload, Session } from '@velto/shared/protocol/sessions';
import type { SessionBundle } from '@velto/shared/sessions/bundles/bundle';
import { engineError, type EngineText, say } from '@velto/shared/i18n/say';
import { CHUNKED_TRANSFER_THRESHOLD, invokeChunked, prepareChunkedPayload } from './chunked-rpc.ts';
import { connectToRemote } from './remote/remote-call.ts';

const C = RPC_CHANNELS.sessions;

type RemoteServer = NonNullable<Workspace['remoteServer']>;
type Place = Pick<Workspace, 'id' | 'remoteServer'>;
type OnProgress = (chunkSent: number, chunkTotal: number) => void;

export interface TransferHost {
  sessionManager: Pick<SessionManager, 'getSessions' | 'exportSession' | 'exportRemoteSessionTransfer'> | undefined;
  findWorkspace(nameOrId: string): Place | null | undefined;
  /** The workspace of the window that asks. */
  sourceWorkspaceId: string | null | undefined;
  onProgress: OnProgress;
  log: Record<'info' | 'warn', (...values: unknown[]) => void>;
}

/** The server that holds a session, this one or another. */
interface Source {
  list(): Promise<Session[]>;
  bundle(): Promise<SessionBundle | null>;
  summary(): Promise<RemoteSessionTransferPayload | null>;
}

/** Sends a copy of a session to a workspace on another server. The original stays as it is. */
export async function transferSession(
  host: TransferHost,
  sessionId: string,
  targetWorkspaceId: string,
): Promise<ImportSessionResult> {
  const target = host.findWorkspace(targetWorkspaceId)?.remoteServer;
  if (!target) throw new Error(`Workspace ${targetWorkspaceId} has no remote server`);
  const bundle = await exportFromSource(host, sessionId);
  host.log.info(`[transfer] Sending ${bundle.session.messages.length} messages and ${bundle.files.length} files`);
  return withConnection(target, (client) => upload(client, target.remoteWorkspaceId, bundle, host.onProgress));
}

function exportFromSource(host: TransferHost, sessionId: string): Promise<SessionBundle> {
  const { sessionManager: sessions, sourceWorkspaceId } = host;
  if (!sessions) throw new Error('Session manager not initialized');
  if (!sourceWorkspaceId) throw new Error('Unable to resolve source workspace for transfer');
  const workspace = host.findWorkspace(sourceWorkspaceId);
  if (!workspace) throw new Error(`Source workspace ${sourceWorkspaceId} not found`);
  if (!workspace.remoteServer) {
    return exportWithSummary(host, sessionId, {
      list: async () => sessions.getSessions(workspace.id),
      bundle: () => sessions.exportSession(sessionId, workspace.id),
      summary: () => sessions.exportRemoteSessionTransfer(sessionId, workspace.id),
    });
  }
  return withConnection(workspace.remoteServer, (client) =>
    exportWithSummary(host, sessionId, {
      list: () => client.invoke(C.GET) as Promise<Session[]>,
      bundle: () => client.invoke(C.EXPORT, sessionId) as Promise<SessionBundle>,
      summary: () => client.invoke(C.EXPORT_REMOTE_TRANSFER, sessionId) as Promise<RemoteSessionTransferPayload>,
    }),
  );
}

async function exportWithSummary({ log }: TransferHost, sessionId: string, source: Source): Promise<SessionBundle> {
  const failed = (reason: EngineText) => engineError('engine.session.notExported', { id: sessionId, reason });
  const isWorking = (await source.list()).some(({ id, isProcessing }) => id === sessionId && isProcessing);
  if (isWorking) throw failed(say('engine.session.stillWorking'));
  const bundle = await source.bundle();
  if (!bundle) throw failed(say('engine.session.tooLargeToSend'));
  try {
    const payload = await source.summary();
    if (payload?.summary) {
      bundle.session.header.transferredSessionSummary = payload.summary;
      bundle.session.header.transferredSessionSummaryApplied = false;
    }
  } catch (error) {
    log.warn(`[transfer] Session ${sessionId} goes without a summary:`, error);
  }
  return bundle;
}

async function upload(client: WsRpcClient, workspaceId: string, bundle: SessionBundle, onProgress: OnProgress) {
  const prepared = await prepareChunkedPayload(bundle);
  const args = [workspaceId, bundle, 'fork'];
  if (prepared.bytes.length >= CHUNKED_TRANSFER_THRESHOLD) {
    return (await invokeChunked(client, C.IMPORT, args, 1, onProgress, prepared)) as ImportSessionResult;
  }
  onProgress(0, 1);
  const result = (await client.invoke(C.IMPORT, ...args)) as ImportSessionResult;
  onProgress(1, 1);
  return result;
}

async function withConnection<T>(server: RemoteServer, work: (client: WsRpcClient) => Promise<T>): Promise<T> {
  const { client, error } = await connectToRemote(server.url, server.token, server.remoteWorkspaceId);
  if (!client) throw new Error(error);
  try {
    return await work(client);
  } finally {
    client.destroy();
  }
}
