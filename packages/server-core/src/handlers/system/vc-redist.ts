import { existsSync } from 'node:fs';
import { win32 } from 'node:path';

export interface VCRedistStatus {
  installed: boolean;
  message: string;
  downloadUrl?: string;
}

type Machine = Pick<NodeJS.Process, 'platform' | 'arch' | 'env'>;

export function getVCRedistDownloadUrl(arch: string = process.arch): string {
  return `https://aka.ms/vs/17/release/vc_redist.${arch === 'arm64' ? 'arm64' : 'x64'}.exe`;
}

/** On Windows the tools that convert documents need these libraries. */
export function checkVCRedistInstalled(
  { platform, arch, env }: Machine = process,
  exists: (path: string) => boolean = existsSync,
): VCRedistStatus {
  if (platform !== 'win32') return { installed: true, message: 'Not applicable on this platform' };
  const windows = env['SystemRoot'] || 'C:\\Windows';
  const places = ['System32', 'SysWOW64'].map((folder) => win32.join(windows, folder, 'vcruntime140.dll'));
  const found = places.find((path) => exists(path));
  if (found) return { installed: true, message: `Found vcruntime140.dll at ${found}` };
  const downloadUrl = getVCRedistDownloadUrl(arch);
  const message =
    'Microsoft Visual C++ Redistributable is not installed. Document conversion tools (PDF, PPTX, DOCX, XLSX) ' +
    `will not work correctly. Please install it from: ${downloadUrl}`;
  return { installed: false, message, downloadUrl };
}
