/*
 * Connects the messaging channels of the RPC server to the gateway registry. If there is a
 * registry, one workspace resolver is built and shared by three registration steps, for platform
 * connections, bindings and access. On a request the handler resolves the caller's workspace first
 * and then passes its id to the registry with the client's arguments. The four credential tests
 * are the exception and need no workspace. Handlers either hand on the registry's answer or reduce
 * it to a success flag.
 */
import { channelsOf, RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { IMessagingGatewayRegistry } from '@velto/shared/protocol/messaging';
import type { RequestContext, RpcServer } from '../transport/types.ts';
import { callerWorkspace } from './caller-workspace.ts';
import type { HandlerDeps } from './deps.ts';

const C = RPC_CHANNELS.messaging;

/**
 * The four channels listed after the group get no handler below. A channel added to the group
 * needs either a handler or a place among these exceptions.
 */
export const HANDLED_CHANNELS = channelsOf(C, C.BINDING_CHANGED, C.PENDING_CHANGED, C.PLATFORM_STATUS, C.WA_UI_EVENT);

type WorkspaceOf = (context: RequestContext) => string;

/**
 * Takes a promise or a plain value, waits for it and drops what it yields. It never answers with
 * success false: a rejection passes through to the server as an error.
 */
async function done(work: unknown) {
  await work;
  return { success: true };
}

/** A server without a gateway does not offer these channels. */
export function registerMessagingHandlers(server: RpcServer, deps: HandlerDeps): void {
  const registry = deps.messagingRegistry;
  if (!registry) return;
  // Runs anew for each request that needs a workspace, so one added or removed after registration
  // is taken into account.
  const workspaceOf: WorkspaceOf = (context) => {
    const given = callerWorkspace(deps, context);
    // The id names a folder, and a client states it itself.
    const workspace = deps.sessionManager.getWorkspaces().find(({ id }) => id === given);
    // An unknown id "w9" gives "Workspace not found: w9", while an empty or absent one gives
    // "Missing workspaceId". The throw comes before the registry is called, so nothing has been
    // changed by then.
    if (!workspace) throw new Error(given ? `Workspace not found: ${given}` : 'Missing workspaceId');
    return workspace.id;
  };
  registerConnections(server, registry, workspaceOf);
  registerBindings(server, registry, workspaceOf);
  registerAccess(server, registry, workspaceOf);
}

function registerConnections(server: RpcServer, registry: IMessagingGatewayRegistry, of: WorkspaceOf): void {
  server.handle(C.GET_CONFIG, (caller) => registry.getConfig(of(caller)));
  server.handle(C.UPDATE_CONFIG, (caller, change) => done(registry.updateConfig(of(caller), change)));
  // The tests ignore the caller and return the registry's own verdict. The matching save channels
  // are bound to a workspace and answer with bare success once the registry has finished.
  server.handle(C.TEST_TELEGRAM, (_caller, token) => registry.testTelegramToken(token));
  server.handle(C.SAVE_TELEGRAM, (caller, token) => done(registry.saveTelegramToken(of(caller), token)));
  server.handle(C.TEST_LARK, (_caller, secrets) => registry.testLarkCredentials(secrets));
  server.handle(C.SAVE_LARK, (caller, secrets) => done(registry.saveLarkCredentials(of(caller), secrets)));
  server.handle(C.TEST_DISCORD, (_caller, token) => registry.testDiscordToken(token));
  server.handle(C.SAVE_DISCORD, (caller, token) => done(registry.saveDiscordToken(of(caller), token)));
  server.handle(C.TEST_SLACK, (_caller, secrets) => registry.testSlackCredentials(secrets));
  server.handle(C.SAVE_SLACK, (caller, secrets) => done(registry.saveSlackCredentials(of(caller), secrets)));
  server.handle(C.WA_START_CONNECT, (caller) => done(registry.startWhatsAppConnect(of(caller))));
  server.handle(C.WA_SUBMIT_PHONE, (caller, phone) => done(registry.submitWhatsAppPhone(of(caller), phone)));
  server.handle(C.DISCONNECT, (caller, platform) => done(registry.disconnectPlatform(of(caller), platform)));
  server.handle(C.FORGET, (caller, platform) => done(registry.forgetPlatform(of(caller), platform)));
}

function registerBindings(server: RpcServer, registry: IMessagingGatewayRegistry, of: WorkspaceOf): void {
  server.handle(C.GET_BINDINGS, (caller) => registry.getBindings(of(caller)));
  // The remaining arguments are passed on unchanged and in order, so the channel's argument list
  // has to match the registry method's parameters after the workspace id.
  server.handle(C.GENERATE_CODE, (caller, ...args) => registry.generatePairingCode(of(caller), ...args));
  // A client may send null for a platform that it leaves out. The registry then gets undefined,
  // the same as for an omitted argument.
  server.handle(C.UNBIND, (caller, sessionId, platform) =>
    done(registry.unbindSession(of(caller), sessionId, platform ?? undefined)),
  );
  // Here the registry's answer becomes the success flag, so unlike with done the client can
  // receive false without an error.
  server.handle(C.UNBIND_BINDING, (caller, bindingId) => ({ success: registry.unbindBinding(of(caller), bindingId) }));
  server.handle(C.GENERATE_SUPERGROUP_CODE, (caller, platform) =>
    registry.generateSupergroupPairingCode(of(caller), platform),
  );
  server.handle(C.GET_SUPERGROUP, (caller) => registry.getWorkspaceSupergroup(of(caller)));
  server.handle(C.UNBIND_SUPERGROUP, (caller) => done(registry.unbindWorkspaceSupergroup(of(caller))));
}

function registerAccess(server: RpcServer, registry: IMessagingGatewayRegistry, of: WorkspaceOf): void {
  server.handle(C.GET_PLATFORM_OWNERS, (caller, platform) => registry.getPlatformOwners(of(caller), platform));
  // The registry's answer goes back to the client instead of bare success. A null basedOn reaches
  // the registry as undefined.
  server.handle(C.SET_PLATFORM_OWNERS, (caller, platform, owners, basedOn) =>
    registry.setPlatformOwners(of(caller), platform, owners, basedOn ?? undefined),
  );
  server.handle(C.GET_PLATFORM_ACCESS_MODE, (caller, platform) => registry.getPlatformAccessMode(of(caller), platform));
  server.handle(C.SET_PLATFORM_ACCESS_MODE, (caller, ...args) =>
    done(registry.setPlatformAccessMode(of(caller), ...args)),
  );
  server.handle(C.GET_PENDING_SENDERS, (caller, platform) =>
    registry.getPendingSenders(of(caller), platform ?? undefined),
  );
  // As with a single binding, the flag carries the registry's answer. The entry is optional, and
  // null counts as left out.
  server.handle(C.DISMISS_PENDING_SENDER, (caller, platform, userId, entry) => ({
    success: registry.dismissPendingSender(of(caller), platform, userId, entry ?? undefined),
  }));
  // Takes the same arguments as the dismissal, but the registry's whole answer is returned and not
  // just a flag.
  server.handle(C.ALLOW_PENDING_SENDER, (caller, platform, userId, entry) =>
    registry.allowPendingSender(of(caller), platform, userId, entry ?? undefined),
  );
  server.handle(C.SET_BINDING_ACCESS, (caller, ...args) => done(registry.setBindingAccess(of(caller), ...args)));
}
