export {
  formatSessionLoadFailure,
  getSessionsToRefreshAfterStaleReconnect,
  shouldTreatSessionLoadFailureAsTransportFallback,
} from './session-list-recovery.ts';
export { deriveSessionMessagesLoadState } from './session-messages-load-state.ts';
export { waitForTransportConnected } from './wait-for-connection.ts';
export { isWindowWorkspace } from './window-workspace.ts';
