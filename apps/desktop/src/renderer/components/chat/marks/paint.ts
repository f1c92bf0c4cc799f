/** Later ones lie on top. */
const NAMES = ['annotation', 'annotation-note', 'search-passive', 'search-active'] as const;

type Marks = Partial<Record<(typeof NAMES)[number], Range[]>>;

/** The window has one highlight for each name, so a chat adds and takes away only ranges of its own. */
function paint(marks: Marks): () => void {
  const registry = globalThis.CSS?.highlights;
  if (!registry) return () => {};
  const painted = NAMES.flatMap((name, priority) => {
    if (!registry.has(name)) registry.set(name, Object.assign(new Highlight(), { priority }));
    return (marks[name] ?? []).map((range) => ({ highlight: registry.get(name)!, range }));
  });
  for (const { highlight, range } of painted) highlight.add(range);
  return () => painted.forEach(({ highlight, range }) => highlight.delete(range));
}

/**
 * Paints now and after every redraw, which the ranges don't survive. The text itself is React's and stays untouched.
 */
export function keepPainted(content: HTMLElement, findMarks: () => Marks): () => void {
  let wipe = paint(findMarks());
  let frame = 0;
  const observer = new MutationObserver(() => {
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      wipe();
      wipe = paint(findMarks());
    });
  });
  observer.observe(content, { childList: true, characterData: true, subtree: true });
  return () => {
    observer.disconnect();
    cancelAnimationFrame(frame);
    wipe();
  };
}
