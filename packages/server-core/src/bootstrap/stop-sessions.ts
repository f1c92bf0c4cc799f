import type { SessionManager } from '../engines/session-manager.ts';
import type { MessagingHost } from './messaging-host.ts';

/** How every host ends its sessions. */
export async function stopSessions(manager: SessionManager, messaging: MessagingHost): Promise<void> {
  // First, so that no chat's message is accepted from now on. Saying goodbye to a platform can take seconds.
  const chatsClosed = messaging.dispose();
  try {
    await manager.flushAllSessions();
  } finally {
    await Promise.all([manager.stopAgents(), chatsClosed]);
    // Only its end tells whether an agent had read a message that was steered into its turn.
    await manager.flushAllSessions().finally(() => manager.cleanup());
  }
}
