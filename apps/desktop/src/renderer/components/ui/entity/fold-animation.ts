const TIMING = { duration: 200, easing: 'ease-in-out' };

/** Call it just before a group opens or closes: the other lines slide, and its own rows fade in or out. */
export function animateFold(scroller: HTMLElement | null, groupKey: string): void {
  if (!scroller?.animate || matchMedia('(prefers-reduced-motion: reduce)').matches) return;
  const rowsOfGroup = () => scroller.querySelectorAll<HTMLElement>(`[data-row-of="${CSS.escape(groupKey)}"]`);
  scroller.toggleAttribute('data-folding', true);
  setTimeout(() => scroller.removeAttribute('data-folding'), TIMING.duration);
  for (const row of rowsOfGroup()) fadeCopyOf(row);
  requestAnimationFrame(() => {
    for (const row of rowsOfGroup()) row.animate({ opacity: [0, 1] }, TIMING);
  });
}

/** The rows of a closed group are gone at once, for keyboard and selection too; only their picture lingers. */
function fadeCopyOf(row: HTMLElement): void {
  const copy = row.cloneNode(true) as HTMLElement;
  copy.inert = true;
  copy.ariaHidden = 'true';
  delete copy.dataset.rowOf;
  for (const named of copy.querySelectorAll('[id]')) named.removeAttribute('id');
  row.parentElement?.append(copy);
  copy.animate({ opacity: [1, 0] }, TIMING).addEventListener('finish', () => copy.remove());
}
