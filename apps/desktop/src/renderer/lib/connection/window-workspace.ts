/**
 * Whether a push concerns this window's workspace. A remote server names the workspace by its own id, so comparing
 * with the local id would ignore everything it sends.
 */
export function isWindowWorkspace(workspaceId: string | null | undefined): boolean {
  return typeof workspaceId === 'string' && desktopAPI.getWindowWorkspaceIds().includes(workspaceId);
}
