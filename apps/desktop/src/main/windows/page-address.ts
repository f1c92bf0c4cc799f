interface FreshPage {
  workspaceId: string;
  focused?: boolean;
  /** What the window shows first. */
  route?: string;
}

/** The address of a new window's page. */
export function freshPageAddress(page: string, { workspaceId, focused, route }: FreshPage): string {
  const address = new URL(page);
  address.search = new URLSearchParams({
    workspaceId,
    ...(focused ? { focused: 'true' } : {}),
    ...(route ? { route } : {}),
  }).toString();
  return address.href;
}

/**
 * The page with the query of a saved address. The saved address itself may belong to another port or to a
 * development server, so it is never loaded.
 */
export function restoredPageAddress(page: string, savedAddress: string): string | null {
  const saved = URL.parse(savedAddress);
  if (!saved) return null;
  const address = new URL(page);
  address.search = saved.search;
  return address.href;
}

export function isSameOrigin(address: string, page: string): boolean {
  const url = URL.parse(address);
  return url !== null && url.origin === URL.parse(page)?.origin;
}
