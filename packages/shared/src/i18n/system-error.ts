import { i18n } from './instance.ts';

/** What Node says of a file, as in "ENOENT: no such file or directory, open '/x'", and what was tried with it. */
const SYSTEM_ERROR = /^(?:Failed to [\w ]+: )?(?<code>E[A-Z]+): [^,]+, \w+(?: '(?<path>[^]+)')?$/;
const SYSTEM_TEXTS: Record<string, string> = {
  EACCES: 'systemError.denied',
  ENOENT: 'systemError.missing',
  ENOSPC: 'systemError.full',
  EPERM: 'systemError.denied',
  EROFS: 'systemError.readOnly',
};

export function translateSystemError(text: string): string | undefined {
  const { code = '', path } = SYSTEM_ERROR.exec(text)?.groups ?? {};
  const key = SYSTEM_TEXTS[code];
  return key && [i18n.t(key), path].filter(Boolean).join(': ');
}
