import { connectMainLog, enableDebug } from '@velto/shared/utils/debug';
import { setPerfEnabled } from '@velto/shared/utils/perf';
import { isVerbose } from './debug-mode.ts';
import { writeToMainLogFile } from './main-log.ts';

export { autoUpdateLog, getAutoUpdateLogFilePath } from './dedicated-log.ts';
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

/** What the engines note for developers goes to the main log too. */
connectMainLog(writeToMainLogFile);

if (isVerbose) {
  // For the agents' processes.
  process.env['VELTO_DEBUG'] = '1';
  enableDebug();
  setPerfEnabled(true);
}
