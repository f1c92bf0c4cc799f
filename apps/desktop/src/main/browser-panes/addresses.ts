import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { fileForModel } from '@velto/session-tools-core/runtime/guarded-files';
import { validateFilePath } from '@velto/server-core/domain/file-path-guard';
import { getWorkspaceAllowedDirs } from '@velto/server-core/domain/workspaces';

const SEARCH_ADDRESS = 'https://duckduckgo.com/?q=';
/** The first group is this machine or one of its network. Names in scripts without blanks would swallow searches. */
const HOST = /^(?:(localhost|\d{1,3}(?:\.\d{1,3}){3})|(?:[\p{Script=Latin}\w-]+\.)+[a-z]{2,})(?::\d+)?(?:[/?#]\S*)?$/iu;
const WEB_SCHEMES = ['http:', 'https:'];
/** What a web page can make of itself, and the browser's page about a failed load. */
const DERIVED_SCHEMES = ['about:', 'data:', 'blob:', 'chrome-error:'];

/** What was typed, as an address. */
export function resolveAddress(text: string): string {
  const typed = text.trim();
  const host = HOST.exec(typed);
  // What somebody is just building, or a device, has no certificate.
  if (host) return `${host[1] ? 'http' : 'https'}://${typed}`;
  const hasScheme = /^([a-z][\w+.-]*:\/\/|(about|data|file|javascript|view-source):)/i.test(typed);
  return hasScheme ? typed : SEARCH_ADDRESS + encodeURIComponent(typed);
}

export interface Reach {
  workspaceId: string | null;
  /** An agent on another machine sees no file of this one. */
  isRemote: boolean;
}

/** Without this an agent could read any file, and the browser's settings, past its permissions. */
export async function assertMayOpen(address: string, { workspaceId, isRemote }: Reach): Promise<void> {
  const url = URL.parse(address);
  if (address === 'about:blank' || WEB_SCHEMES.includes(url?.protocol ?? '')) return;
  if (url?.protocol !== 'file:' || isRemote)
    throw new Error(`The address "${address}" is not allowed in a browser window.`);
  const file = await validateFilePath(fileURLToPath(url), getWorkspaceAllowedDirs(workspaceId));
  if (existsSync(file)) fileForModel(file);
}

/** A script or the user can lead a window, or one of its frames, anywhere. */
export async function assertMayRead(addresses: string[], reach: Reach): Promise<void> {
  for (const address of addresses) {
    const url = URL.parse(address);
    if (url && !DERIVED_SCHEMES.includes(url.protocol)) await assertMayOpen(address, reach);
  }
}
