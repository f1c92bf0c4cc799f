import { existsSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { stripBom } from '@velto/session-tools-core/validation';
import { getPreferencesPath } from '@velto/shared/config/preferences/preferences';
import type { SuccessResult } from '@velto/shared/protocol/sessions';
import { saveTextFile } from '@velto/shared/utils/disk/file-queue';
import { readTextFile } from '@velto/shared/utils/disk/files';
import { isRecord } from '@velto/shared/utils/is-record';
import { keepUnreadableCopy } from '@velto/shared/utils/disk/json-store';
import { tellFailure } from '@velto/shared/i18n/say';

/**
 * The file as its editor shows it, comments of the user's own making and all. That leaves out a byte-order mark, with
 * which the form could not read it.
 */
export function readPreferencesFile() {
  const path = getPreferencesPath();
  const exists = existsSync(path);
  return { content: stripBom(readTextFile(path) ?? '{}'), exists, path };
}

export function writePreferencesFile(content: string): SuccessResult {
  try {
    JSON.parse(content);
    const path = getPreferencesPath();
    mkdirSync(dirname(path), { recursive: true });
    // A form that could not read the file starts from nothing.
    keepUnreadableCopy(path, isRecord);
    saveTextFile(path, content);
    return { success: true };
  } catch (error) {
    return tellFailure(error);
  }
}
