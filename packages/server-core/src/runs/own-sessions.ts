import type { SessionHost } from '@velto/shared/protocol/sessions';

/** No session has it, so whoever gets it answers as for one that was deleted. */
const NOWHERE = '';

/**
 * The host for whoever takes ids of sessions from the files of a workspace. A copy of the folder names the original's,
 * and would read, stop and delete them.
 */
export function hostWithin<Host extends SessionHost>(host: Host, workspaceId: string): Host {
  const isForeign = (value: unknown) =>
    typeof value === 'string' && (host.getSessionWorkspace(value)?.id ?? workspaceId) !== workspaceId;
  return new Proxy(host, {
    get(target, name) {
      const member: unknown = Reflect.get(target, name, target);
      if (typeof member !== 'function') return member;
      return (first: unknown, ...others: unknown[]) =>
        Reflect.apply(member, target, [isForeign(first) ? NOWHERE : first, ...others]);
    },
  });
}

/** For a window, which could open a session that isn't there, or the original's. */
export const knownSession = (host: SessionHost, sessionId: string | undefined): string | undefined =>
  sessionId && host.getSessionWorkspace(sessionId) ? sessionId : undefined;
