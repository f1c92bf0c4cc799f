import type { BridgeNative } from './contract.ts';

const LOOKUP_LIMIT_MS = 2_000;

/**
 * A page gets no paths with its files. So the events that bring files from the system are held until the main process
 * has told their paths, and are then dispatched again: whoever handles them can ask for each path at once.
 */
export function watchFilePaths(native: Pick<BridgeNative, 'filePaths'>): (file: File) => string | null {
  const paths = new WeakMap<File, string>();

  const learn = async (files: readonly File[]) => {
    const limit = new Promise<(string | null)[]>((resolve) => setTimeout(resolve, LOOKUP_LIMIT_MS, []));
    const found = await Promise.race([native.filePaths(files), limit]).catch(() => []);
    for (const [index, file] of files.entries()) if (found[index]) paths.set(file, found[index]);
  };

  const hold = (event: Event, files: FileList | undefined | null, again: (files: readonly File[]) => Event) => {
    const { target } = event;
    if (!event.isTrusted || !files?.length || !target) return;
    event.stopImmediatePropagation();
    event.preventDefault();
    const kept = [...files];
    const repeated = again(kept);
    void learn(kept).then(() => target.dispatchEvent(repeated));
  };

  window.addEventListener(
    'drop',
    (event) => hold(event, event.dataTransfer?.files, (files) => copyDrop(event, files)),
    true,
  );
  window.addEventListener(
    'change',
    (event) => hold(event, (event.target as HTMLInputElement).files, () => new Event('change', { bubbles: true })),
    true,
  );
  return (file) => paths.get(file) ?? null;
}

/** The browser empties a drop's data once its handlers have run. */
function copyDrop(event: DragEvent, files: readonly File[]): DragEvent {
  const dataTransfer = new DataTransfer();
  for (const type of event.dataTransfer?.types ?? []) {
    if (type !== 'Files') dataTransfer.items.add(event.dataTransfer!.getData(type), type);
  }
  for (const file of files) dataTransfer.items.add(file);
  const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event;
  const place = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey };
  return new DragEvent('drop', { ...place, dataTransfer, bubbles: true, cancelable: true, composed: true });
}
