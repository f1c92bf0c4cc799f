import { DedicatedLog, type DedicatedLevel } from './dedicated-log.ts';
import { normalizeLogValue } from './normalize.ts';

export const AUTO_UPDATE_LOG_MAX_BYTES = 2 * 1024 * 1024;

const log = new DedicatedLog('auto-update', AUTO_UPDATE_LOG_MAX_BYTES);

const at = (level: DedicatedLevel) => (message: string, meta?: unknown) =>
  log.write(level, meta === undefined ? {} : { meta: normalizeLogValue(meta) }, message);

export const autoUpdateLog = { info: at('info'), warn: at('warn'), error: at('error') };
export const getAutoUpdateLogFilePath = (): string => log.path;
