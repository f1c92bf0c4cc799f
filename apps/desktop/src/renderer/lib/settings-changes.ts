const WRITTEN = 'velto:setting-written';

/** Tells the rest of this window. The others hear of a workspace's settings, and look for all else when they get the focus. */
export const announceSettingsChange = (): void => void window.dispatchEvent(new window.Event(WRITTEN));

/** They may have changed after a write of this window, and while the user was elsewhere. */
export function onSettingsChange(listener: () => void): () => void {
  const events = ['focus', WRITTEN];
  for (const name of events) window.addEventListener(name, listener);
  return () => {
    for (const name of events) window.removeEventListener(name, listener);
  };
}
