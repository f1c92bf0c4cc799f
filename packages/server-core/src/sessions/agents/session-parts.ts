/*
 * Builds the working parts of a session around one set of records and returns them together with
 * the fields of those records. The parts that others depend on are made first and handed on.
 */
import { BackgroundTasks } from '../background/background-tasks.ts';
import { SessionBrowser } from '../browser/session-browser.ts';
import type { SessionRecords } from '../records/records.ts';
import { PermissionRequests } from '../requests/permission-requests.ts';
import { UserRequests } from '../requests/user-requests.ts';
import { SessionSources } from '../sources/session-sources.ts';
import { AgentRuntime } from './agent-runtime.ts';
import type { CreateAgent } from './create-agent.ts';

/** What a session has besides its record. */
export function createSessionParts(records: SessionRecords, createAgent?: CreateAgent) {
  // Made once and shared: permissions must work on the same requests, and the agents on the same
  // background tasks and sources, as the session itself exposes.
  const requests = new UserRequests(records);
  const background = new BackgroundTasks(records);
  const sources = new SessionSources(records);
  return {
    ...records,
    requests,
    permissions: new PermissionRequests({ ...records, requests }),
    sources,
    browser: new SessionBrowser(records),
    background,
    agents: new AgentRuntime({ ...records, background, sources }, createAgent),
  };
}

export type SessionParts = ReturnType<typeof createSessionParts>;
