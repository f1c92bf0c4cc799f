import type { MessageBoxSpec, OpenDialogResult, OpenDialogSpec, Page } from '../types.ts';

export async function askInPage(_page: Page | undefined, spec: MessageBoxSpec): Promise<number> {
  return spec.cancelId ?? 0;
}

export async function askForPaths(
  _page: Page | undefined,
  _spec: OpenDialogSpec,
  _visible: boolean,
): Promise<OpenDialogResult> {
  return { canceled: true, filePaths: [] };
}
