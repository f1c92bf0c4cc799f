import type { LoadedSource } from '@velto/shared/sources/types';
import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';

/** Whether the window's workspace lets MCP servers run as programs. */
export const localMcpEnabledAtom = atom(true);

/**
 * What came of connecting to a source. An outage passes, so only this window knows of it, and only while it is open.
 */
interface ConnectionAttempt {
  refusal?: string;
  /** Absent where it was refused untried. */
  at?: number;
}

const attempts = atomFamily((_key: string) => atom<ConnectionAttempt | undefined>(undefined));

/** Of an edited source, or one that was tested or signed in since, it is none any more. */
export function connectionAttemptAtom({ workspaceId, config }: LoadedSource) {
  const { slug, mcp, isAuthenticated, lastTestedAt } = config;
  return attempts(JSON.stringify([workspaceId, slug, mcp, isAuthenticated, lastTestedAt]));
}
