/*
 * Lays out the playground: a list of entries on the left, the preview in the middle and the
 * variants beside it. The `request` held here is the single source for what the stage shows: the
 * sidebar replaces it, the variants panel refines it, and the preview turns it into an address.
 * The selected entry and whether the panel is open are remembered across reloads; the chosen
 * variant and its edits are not.
 */
import { IconButton, TooltipProvider, VeltoMark } from '@velto/ui';
import { PanelRight } from 'lucide-react';
import { useEffect, useState } from 'react';
import { getCategories, getComponentById } from '../registry/index.ts';
import type { StageRequest } from '../stage/stage-address.ts';
import { ComponentPreview } from './ComponentPreview.tsx';
import { recall, remember } from './remembered.ts';
import { ThemeChoice } from './ThemeChoice.tsx';
import { VariantsSidebar } from './VariantsSidebar.tsx';

function Sidebar({ selectedId, onSelect }: { selectedId: string; onSelect: (id: string) => void }) {
  // `aria-current` becomes `undefined` instead of `false`, because React would write out `false`
  // as an attribute, and the `aria-[current]` style matches wherever the attribute exists.
  return (
    <nav className="border-line w-52 shrink-0 overflow-y-auto border-r p-2">
      {getCategories().map(({ name, components }) => (
        <section key={name} className="mb-3">
          <h2 className="text-faint px-2 py-1 text-xs font-medium">{name}</h2>
          {components.map((entry) => (
            <button
              key={entry.id}
              title={entry.name}
              aria-current={entry.id === selectedId || undefined}
              className="hover:bg-fill-1 aria-[current]:bg-fill-3 block h-7 w-full truncate rounded-sm px-2 text-left"
              onClick={() => onSelect(entry.id)}
            >
              {entry.name}
            </button>
          ))}
        </section>
      ))}
    </nav>
  );
}

/**
 * Owns the request and passes it down; the children report changes through callbacks and keep no
 * copy of it.
 */
export function PlaygroundApp() {
  const [request, setRequest] = useState<StageRequest>(() => ({ id: recall('selection') ?? '' }));
  // Anything but a stored 'false' counts as open, so the panel shows on a first visit.
  const [areVariantsOpen, setVariantsOpen] = useState(() => recall('variantsOpen') !== 'false');
  // A remembered id may belong to an entry that is gone. Then no entry is found, and the hint to
  // select one takes the place of the preview.
  const entry = getComponentById(request.id);
  // Stores the id of the entry that was found, not the requested one, so an id that matches
  // nothing is cleared from the store.
  useEffect(() => remember('selection', entry?.id ?? null), [entry]);
  useEffect(() => remember('variantsOpen', String(areVariantsOpen)), [areVariantsOpen]);
  // Selecting builds a request from the id alone, which drops the variant and edits of the entry
  // before. Clicking the selected entry again also makes a new object, so the stage starts over.
  // The variants panel needs both an entry and the open state.
  return (
    <TooltipProvider>
      <div className="flex h-full flex-col">
        <header className="border-line flex h-12 shrink-0 items-center gap-2 border-b px-4">
          <VeltoMark />
          <h1 className="mr-auto truncate font-semibold">Design System Playground</h1>
          <ThemeChoice />
          <IconButton
            icon={<PanelRight />}
            label={areVariantsOpen ? 'Hide variants' : 'Show variants'}
            isActive={areVariantsOpen}
            onClick={() => setVariantsOpen(!areVariantsOpen)}
          />
        </header>
        <div className="flex min-h-0 flex-1">
          <Sidebar selectedId={request.id} onSelect={(id) => setRequest({ id })} />
          <div className="flex min-w-0 flex-1 max-lg:flex-col">
            {entry ? (
              <ComponentPreview entry={entry} request={request} />
            ) : (
              <main className="text-faint m-auto">Select a component from the sidebar</main>
            )}
            {entry && areVariantsOpen && <VariantsSidebar entry={entry} request={request} onChange={setRequest} />}
          </div>
        </div>
      </div>
    </TooltipProvider>
  );
}
