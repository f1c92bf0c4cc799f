import './connect-engines.ts';

export { autoUpdateLog, getAutoUpdateLogFilePath } from './auto-update-log.ts';
export { isDebugMode, isVerbose } from './debug-mode.ts';
export {
  agentLog,
  createScope,
  getLogFilePath,
  handlerLog,
  mainLog,
  searchLog,
  sessionLog,
  unscopedLog,
  windowLog,
} from './main-log.ts';
export { getMessagingGatewayLogFilePath, messagingGatewayLog } from './messaging-gateway-log.ts';
