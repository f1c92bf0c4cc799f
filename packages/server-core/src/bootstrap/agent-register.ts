import type { ChildProcess } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { onAgentProcess } from '@velto/session-tools-core/runtime/agent-processes';
import { noteTemporaryFolderIn, removeTemporaryFolder } from '@velto/shared/agent/claude/process/temporary-folder';
import { CONFIG_DIR } from '@velto/shared/utils/paths';
import type { Logger } from '../platform/types.ts';
import { hangUpShellJobs } from '../sessions/background/shell-jobs.ts';
import { processIdentity } from './process-identity.ts';

/** An agent that is asked to end takes its shells with it; one that is killed can't. */
const PATIENCE_MS = 2000;

/** A file for each running agent, named by its process id and holding its identity. */
const registerFolder = () => join(CONFIG_DIR, '.server.agents');

/**
 * Agents outlive a server that is killed, and go on asking the model and changing files. This ends those of an earlier
 * server and notes the new ones until the returned function is called, which also removes their temporary files.
 * Only for the holder of the server lock.
 */
export function keepAgentRegister(logger: Pick<Logger, 'warn'>): () => Promise<void> {
  const report = (error: unknown) => logger.warn('[bootstrap] The register of agents could not be kept:', error);
  const removeLeftFiles = noteTemporaryFolderIn(join(CONFIG_DIR, '.server.temporary'));
  endLeftAgents(logger).finally(removeLeftFiles).catch(report);
  const stopNoting = onAgentProcess((child) => void note(child).catch(report));
  return async () => {
    stopNoting();
    await Promise.all([hangUpShellJobs(), removeTemporaryFolder()]);
  };
}

async function note(child: ChildProcess): Promise<void> {
  const identity = child.pid && (await processIdentity(child.pid));
  if (!identity || child.exitCode !== null || child.signalCode !== null) return;
  const file = join(registerFolder(), String(child.pid));
  mkdirSync(registerFolder(), { recursive: true });
  writeFileSync(file, identity);
  await new Promise((resolve) => child.once('exit', resolve));
  rmSync(file, { force: true });
}

async function endLeftAgents(logger: Pick<Logger, 'warn'>): Promise<void> {
  if (!existsSync(registerFolder())) return;
  const names = readdirSync(registerFolder()).filter((name) => /^[1-9]\d*$/.test(name));
  await Promise.all(names.map((name) => endLeftAgent(Number(name), logger)));
  if (names.length > 0) await hangUpShellJobs();
}

async function endLeftAgent(pid: number, logger: Pick<Logger, 'warn'>): Promise<void> {
  const file = join(registerFolder(), String(pid));
  const noted = readFileSync(file, 'utf8');
  const isRunning = async () => (await processIdentity(pid)) === noted;
  if (await isRunning()) {
    logger.warn(`[bootstrap] Ending agent process ${pid}, which an earlier server left behind`);
    signal(pid, 'SIGTERM');
    await wait(PATIENCE_MS, undefined, { ref: false });
    if (await isRunning()) signal(pid, 'SIGKILL');
  }
  rmSync(file, { force: true });
}

/** A script leads a group of its own, with all that it has started. */
function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(-pid, name);
  } catch {
    process.kill(pid, name);
  }
}
