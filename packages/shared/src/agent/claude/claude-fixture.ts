import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import type { FakeModelServer } from '@velto/test-kit/models/fake-model-server';
import { ensureConfigDir } from '../../config/defaults.ts';
import type { AgentAttachment, AgentEvent, AgentSession, BackendConfig } from '../backend/types.ts';
import { cleanupModeState, getPermissionMode } from '../../permissions/mode-manager.ts';
import { ClaudeAgent } from './claude-agent.ts';

/** The vendor's real SDK and executable against a fake model server, for tests and trials. */
export interface ClaudeFixture {
  fake: FakeModelServer;
  /** The workspace's folder, where the agents work. */
  root: string;
  /** An agent of the session that the last one had, unless another is named; it continues its conversation. */
  createAgent(config?: Partial<BackendConfig>, session?: Partial<AgentSession>): ClaudeAgent;
  dispose(): Promise<void>;
}

type Block = { type: string; text?: string };
type ApiMessage = { role: string; content: string | Block[] };

/** Nothing of this machine's own model settings may reach a run, and no run may write to them. */
function forgetOwnSettings() {
  if (!homedir().startsWith(tmpdir())) throw new Error('Enter a temporary home before anything is imported');
  for (const name of Object.keys(process.env)) if (/^(?:ANTHROPIC|CLAUDE)/.test(name)) delete process.env[name];
}

export async function startClaudeFixture(): Promise<ClaudeFixture> {
  forgetOwnSettings();
  ensureConfigDir();
  const fake = await startFakeAnthropic();
  const root = mkdtempSync(join(tmpdir(), 'velto-claude-'));
  const agents: ClaudeAgent[] = [];
  const sdkSessionIds = new Map<string, string>();
  const known = new Set<string>();
  /** A session asks at first. Modes outlive agents, and so one test file would hand its own to the next. */
  const modeOf = (id: string) => {
    if (!known.has(id)) cleanupModeState(id);
    known.add(id);
    return getPermissionMode(id);
  };

  return {
    fake,
    root,
    createAgent(config = {}, session = {}) {
      const id = session.id ?? 'session';
      mkdirSync(join(root, 'sessions', id), { recursive: true });
      const agent = new ClaudeAgent({
        workspace: { id: 'ws_test', name: 'Test', slug: 'test', rootPath: root, createdAt: 0 },
        miniModel: 'claude-haiku-4-5',
        skipConfigWatcher: true,
        session: {
          id,
          workingDirectory: root,
          sdkCwd: root,
          sdkSessionId: sdkSessionIds.get(id),
          permissionMode: modeOf(id),
          ...session,
        },
        onSdkSessionIdUpdate: (sdkId) => void sdkSessionIds.set(id, sdkId),
        ...config,
        envOverrides: {
          ...(config.connectionSlug ? {} : { ANTHROPIC_API_KEY: 'test-key', ANTHROPIC_BASE_URL: fake.url }),
          CLAUDE_CODE_MAX_RETRIES: '0',
          ...config.envOverrides,
        },
      });
      agents.push(agent);
      return agent;
    },
    async dispose() {
      for (const agent of agents) agent.destroy();
      await fake.close();
      // A process that is still ending may write once more.
      rmSync(root, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
    },
  };
}

export async function readEvents(
  stream: AsyncIterable<AgentEvent>,
  onEvent?: (event: AgentEvent) => void,
): Promise<AgentEvent[]> {
  const events: AgentEvent[] = [];
  for await (const event of stream) {
    events.push(event);
    onEvent?.(event);
  }
  return events;
}

export const runTurn = (
  agent: ClaudeAgent,
  text: string,
  onEvent?: (event: AgentEvent) => void,
  attachments?: AgentAttachment[],
) => readEvents(agent.chat(text, attachments), onEvent);

export const ofType = <Type extends AgentEvent['type']>(events: AgentEvent[], type: Type) =>
  events.filter((event): event is Extract<AgentEvent, { type: Type }> => event.type === type);

/** What the model was given last: each message's texts, without the context blocks that go with the user's. */
export function lastConversation(fake: FakeModelServer): string[] {
  const messages = (fake.requests.at(-1)?.body.messages ?? []) as ApiMessage[];
  return messages
    .filter(({ role }) => role !== 'system')
    .map(({ role, content }) => {
      const blocks = typeof content === 'string' ? [{ type: 'text', text: content }] : content;
      const texts = blocks
        .map((block) => block.text ?? `(${block.type})`)
        .filter((text) => !/^(?:\*\*USER'S DATE|<)/.test(text));
      return `${role}: ${texts.join(' | ')}`;
    });
}
