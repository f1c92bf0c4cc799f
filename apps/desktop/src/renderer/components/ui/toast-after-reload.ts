import { useEffect } from 'react';
import { toast } from './toaster.tsx';

const KEY = 'velto-toast-after-reload';

/** A switch of the workspace loads the page anew, which would take a toast with it. */
export async function withToastAfterReload(text: string, leave: () => Promise<void>): Promise<void> {
  sessionStorage.setItem(KEY, text);
  try {
    await leave();
  } catch (error) {
    sessionStorage.removeItem(KEY);
    throw error;
  }
}

/** Also for a page that is not left after all. */
export function showKeptToast(): void {
  const text = sessionStorage.getItem(KEY);
  sessionStorage.removeItem(KEY);
  if (text) toast.success(text);
}

export const useToastAfterReload = (): void => useEffect(showKeptToast, []);
