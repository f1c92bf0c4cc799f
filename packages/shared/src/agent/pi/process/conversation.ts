import { join } from 'node:path';
import { engineError, type EngineText } from '../../../i18n/say.ts';
import type { ThinkingLevel } from '../../../config/models/thinking.ts';
import { getGitBashPath } from '../../../config/settings.ts';
import { getSessionPath, getSessionPlansPath } from '../../../sessions/paths.ts';
import { namesIn } from '../../../utils/disk/names-in.ts';
import { buildProgramEnv } from '../../backend/program-environment.ts';
import type { BackendConfig, PiBackendRuntime } from '../../backend/types.ts';
import type { HostMessage, PiRuntimeConfig, ProxyToolDef } from '../protocol.ts';
import { buildAwsEnv, PiCredentials, REFRESH_AHEAD_MS } from './credentials.ts';
import { backToShell, withoutShellAccount } from './environment.ts';
import { ServerProcess, type Launch, type ServerListener } from './server-process.ts';

/** Rarely enough that one lost connection is told once, often enough that no token runs out in between. */
const RENEWAL_MS = 0.8 * REFRESH_AHEAD_MS;

interface ConversationHost extends Omit<ServerListener, 'onBeat'> {
  config: BackendConfig;
  sessionId: string;
  getSettings(): { model: string; thinkingLevel: ThinkingLevel; workingDirectory: string };
  getTools(): ProxyToolDef[];
  onStart(source: 'startup' | 'resume'): void;
  onAuthRequired(message: EngineText): void;
}

/** The conversation of one agent, and the server that holds it at the moment, started on need. */
export class PiConversation {
  readonly #host: ConversationHost;
  readonly #credentials: PiCredentials;
  #server: ServerProcess | undefined;
  #starting: Promise<ServerProcess> | undefined;
  /** Two servers must never write one conversation. */
  #stopping: Promise<unknown> = Promise.resolve();
  #registeredTools = '';
  #sessionId: string | undefined;
  #mayFork = true;
  #hasStartedBefore = false;
  #renewedAt = 0;
  #isClosed = false;

  constructor(host: ConversationHost) {
    this.#host = host;
    this.#sessionId = host.config.session?.sdkSessionId;
    this.#credentials = new PiCredentials(host.config, host.onAuthRequired);
  }

  get isForking(): boolean {
    return this.#mayFork && !this.#sessionId && Boolean(this.#host.config.session?.branchFromSdkSessionId);
  }

  get #runtime(): PiBackendRuntime {
    return (this.#host.config.runtime ?? {}) as PiBackendRuntime;
  }

  /** The configuration calls a connection without a credential of its own one with a key. */
  get #authType(): BackendConfig['authType'] {
    return this.#runtime.usesShellAccount ? 'environment' : this.#host.config.authType;
  }

  get #cwd(): string {
    return this.#host.getSettings().workingDirectory;
  }

  async ensureSubprocess(): Promise<ServerProcess> {
    if (!this.#starting && this.#server && !this.#server.isGone) return this.#server;
    this.#starting ??= this.#spawn().finally(() => (this.#starting = undefined));
    return this.#starting;
  }

  /** An idle server in today's working folder, with today's tools and a token that will last. */
  async prepareTurn(): Promise<ServerProcess> {
    let server = await this.ensureSubprocess();
    const isFit = server.cwd === this.#cwd && (await server.becomesIdle()) && !server.isGone;
    if (!isFit) {
      // A turn that waited beside this one may have replaced it already.
      if (this.#server === server) void this.stop();
      server = await this.ensureSubprocess();
    }
    this.#registerTools(server);
    await this.#keepSignedIn();
    return server;
  }

  /** Some sign-ins last a quarter of an hour, less than many turns. Another chat may have renewed this one. */
  async #keepSignedIn(): Promise<void> {
    if (this.#host.config.authType !== 'oauth') return;
    this.#renewedAt = Date.now();
    await this.#credentials.refreshIfExpiring();
    await this.#pushTokens();
  }

  /** Where the conversation is kept, once the last turn is written down. */
  async storedFile(sessionPath: string): Promise<string | undefined> {
    if (this.#server && !this.#server.isGone) await this.#server.becomesIdle();
    const folder = join(sessionPath, 'pi');
    const name = this.#sessionId && namesIn(folder).find((file) => file.endsWith(`_${this.#sessionId}.jsonl`));
    return name ? join(folder, name) : undefined;
  }

  /** Without a server nothing is lost: the next start reads the settings anew. */
  tell(message: HostMessage): void {
    if (this.#starting) this.#starting.then((server) => server.send(message)).catch(() => undefined);
    else this.#server?.send(message);
  }

  abort(): void {
    if (!this.#starting) this.#server?.send({ type: 'abort' });
  }

  async applyRuntimeConfig(): Promise<boolean> {
    await this.#starting?.catch(() => undefined);
    if (!this.#server || this.#server.isGone) return true;
    const { updated = true } = await this.#server.request({ type: 'update_runtime_config', ...this.#runtimeConfig() });
    await this.#pushTokens();
    return updated;
  }

  async refreshAndPushTokens(): Promise<void> {
    if (this.#host.config.authType !== 'oauth') return;
    await this.#credentials.refresh();
    await this.#pushTokens();
  }

  async #pushTokens(): Promise<void> {
    const piAuth = await this.#credentials.getPiAuth();
    if (piAuth) this.tell({ type: 'token_update', piAuth });
  }

  noteSessionId(id: string | undefined): void {
    if (!id || id === this.#sessionId) return;
    this.#sessionId = id;
    this.#host.config.onSdkSessionIdUpdate?.(id);
  }

  /** The next start begins a new conversation. */
  forget(): void {
    this.#sessionId = undefined;
    this.#mayFork = false;
    void this.stop();
  }

  releaseIfIdle(): void {
    if (!this.#starting && this.#server?.requests.isEmpty) void this.stop();
  }

  async stop(): Promise<void> {
    this.#stopping = Promise.all([this.#stopping, this.#server?.stop()]);
    this.#server = undefined;
    await this.#stopping;
  }

  close(): Promise<void> {
    this.#isClosed = true;
    return this.stop();
  }

  async #spawn(): Promise<ServerProcess> {
    await this.#stopping;
    const launch = await this.#launch();
    if (this.#isClosed) throw engineError('engine.helper.stopped');
    const onBeat = () => {
      if (Date.now() - this.#renewedAt > RENEWAL_MS) void this.#keepSignedIn();
    };
    const server = new ServerProcess(launch, { ...this.#host, onBeat });
    this.#server = server;
    this.#registeredTools = '';
    await server.ready;
    this.#host.onStart(this.#hasStartedBefore ? 'resume' : 'startup');
    this.#hasStartedBefore = true;
    server
      .request({ type: 'set_auto_compaction', enabled: true })
      .catch((error: unknown) => this.#host.debug(`Auto-compaction was not switched on: ${String(error)}`));
    return server;
  }

  #registerTools(server: ServerProcess): void {
    const tools = this.#host.getTools();
    const signature = JSON.stringify(tools);
    if (signature !== this.#registeredTools) server.send({ type: 'register_tools', tools });
    this.#registeredTools = signature;
  }

  #runtimeConfig(): PiRuntimeConfig {
    const { providerType, miniModel } = this.#host.config;
    const { model } = this.#host.getSettings();
    const authType = this.#authType;
    const { baseUrl, customEndpoint, customModels } = this.#runtime;
    return { model, miniModel, providerType, authType, baseUrl, customEndpoint, customModels };
  }

  async #launch(): Promise<Launch> {
    const { piServer, interceptor, node = process.execPath, ripgrep } = this.#runtime.paths ?? {};
    if (!piServer) throw new Error('piServerPath not configured. Cannot spawn Pi subprocess.');
    const credentials = await this.#credentials.forStart();
    const { config, sessionId } = this.#host;
    const { workspace, session, isHeadless, envOverrides } = config;
    const { thinkingLevel, workingDirectory } = this.#host.getSettings();
    const sessionPath = session && !isHeadless ? getSessionPath(workspace.rootPath, sessionId) : '';
    const shell = buildProgramEnv(envOverrides);
    const env = {
      ...withoutShellAccount(shell, this.#authType),
      ...buildAwsEnv(credentials.piAuth, this.#runtime),
    };
    const { branchFromSdkSessionId, branchFromSessionPath, branchFromSdkTurnId } = session ?? {};
    return {
      command: node,
      args: interceptor ? ['--require', interceptor, piServer] : [piServer],
      env: { ...env, ...(sessionPath && { VELTO_SESSION_DIR: sessionPath }) },
      init: {
        ...credentials,
        ...this.#runtimeConfig(),
        ...(this.isForking && { branchFromSdkSessionId, branchFromSessionPath, branchFromSdkTurnId }),
        piAuthProvider: this.#runtime.piAuthProvider,
        cwd: this.#cwd,
        thinkingLevel,
        workspaceRootPath: workspace.rootPath,
        workspaceId: workspace.id,
        sessionId,
        sessionPath,
        workingDirectory,
        plansFolderPath: getSessionPlansPath(workspace.rootPath, sessionId),
        ripgrepPath: ripgrep,
        gitBashPath: process.platform === 'win32' ? (getGitBashPath() ?? undefined) : undefined,
        commandVariables: backToShell(shell, env),
        sdkSessionId: this.#sessionId,
      },
    };
  }
}
