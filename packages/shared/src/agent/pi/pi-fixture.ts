import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { FakeModelServer } from '@velto/test-kit/models/fake-model-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import { ensureConfigDir } from '../../config/defaults.ts';
import { cleanupModeState } from '../../permissions/mode-manager.ts';
import { resolveBackendRuntimePaths, resolveRipgrepPath } from '../backend/runtime-paths.ts';
import type { AgentSession, BackendConfig } from '../backend/types.ts';
import { PiAgent } from './pi-agent.ts';

/** The real server and its library against a fake model, for tests and benches. */
export interface PiFixture {
  fake: FakeModelServer;
  root: string;
  /** An agent of a session that had one before continues its conversation. `runtime` is laid over the usual one. */
  createAgent(session: AgentSession, config?: Partial<BackendConfig>): PiAgent;
  conversationOf(sessionId: string): string | undefined;
  dispose(): Promise<void>;
}

export async function startPiFixture(): Promise<PiFixture> {
  ensureConfigDir();
  const fake = await startFakeOpenAi();
  const root = mkdtempSync(join(tmpdir(), 'velto-pi-'));
  const host = { appRootPath: join(import.meta.dirname, '../../../../..'), isPackaged: false };
  const { piServerPath: piServer, interceptorBundlePath: interceptor } = resolveBackendRuntimePaths(host);
  const paths = { piServer, interceptor, ripgrep: resolveRipgrepPath(host) };
  const agents = new Map<PiAgent, string>();
  const conversations = new Map<string, string>();
  return {
    fake,
    root,
    conversationOf: (id) => conversations.get(id),
    createAgent(session, config = {}) {
      const { id } = session;
      mkdirSync(join(root, 'sessions', id), { recursive: true });
      const agent = new PiAgent({
        workspace: { id: 'ws_test', name: 'Test', slug: 'test', rootPath: root, createdAt: 0 },
        model: 'fake-large',
        miniModel: 'fake-small',
        skipConfigWatcher: true,
        session: { workingDirectory: root, sdkSessionId: conversations.get(id), permissionMode: 'ask', ...session },
        onSdkSessionIdUpdate: (conversation) => void conversations.set(id, conversation),
        ...config,
        runtime: { paths, baseUrl: fake.url, customEndpoint: { api: 'openai-completions' }, ...config.runtime },
      });
      agents.set(agent, id);
      return agent;
    },
    async dispose() {
      await Promise.all([...agents.keys()].map((agent) => agent.disposeForRestart()));
      for (const id of agents.values()) cleanupModeState(id);
      await fake.close();
      rmSync(root, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
    },
  };
}
