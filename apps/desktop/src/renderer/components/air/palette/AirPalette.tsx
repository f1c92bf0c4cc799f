/*
 * Lists the workspace's connectors, skills and automations in a searchable popover and turns a
 * chosen one into a new block. The three sources are brought into one shape, filtered by the
 * search and grouped; a click or Enter hands the entry up to AirPalette, which closes the popover
 * and creates the block. Below the list, buttons lead to the forms for tools that do not exist
 * yet.
 */
import { IconButton } from '@velto/ui';
import { useAtomValue, useSetAtom } from 'jotai';
import { Blocks, GraduationCap, Plus, Zap } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { airEntityAtom } from '../../../atoms/air.ts';
import { automationsAtom } from '../../../atoms/entities/automations.ts';
import { NEW_FLOW } from '../../../atoms/entities/flows.ts';
import { skillsAtom, sourcesAtom } from '../../../atoms/entities/workspace-entities.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { SourceAvatar } from '../../entities/avatars/SourceAvatar.tsx';
import { ListSearchField } from '../../entities/ListSearchField.tsx';
import { Button } from '../../ui/button.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx';
import { useAirActions } from '../air-context.ts';
import { blockOfPick, matchesPick, picksOfAutomation, type AirToolPick } from './tool-picks.ts';

/** Leads to the shell's own forms for new tools. */
export function AirCreate({ onChoose }: { onChoose: () => void }) {
  const { t } = useTranslation();
  const { openAddSource, openAddSkill, openAddAutomation } = useAppShellContext();
  const openEntity = useSetAtom(airEntityAtom);
  // A new flow is opened through airEntityAtom rather than a route, so this button does not
  // navigate. The other three use the shell's own openers.
  const forms = {
    'air.create.connector': openAddSource,
    'air.create.skill': openAddSkill,
    'air.create.flow': () => openEntity({ kind: 'flow', slug: NEW_FLOW }),
    'air.create.automation': openAddAutomation,
  };
  return (
    <div className="border-line grid shrink-0 grid-cols-2 border-t p-1.5">
      {Object.entries(forms).map(([labelKey, open]) => (
        <Button
          key={labelKey}
          variant="ghost"
          size="sm"
          className="justify-start px-2 font-normal"
          onClick={() => {
            // AirPalette closes its popover here, before the form is asked to open.
            onChoose();
            open();
          }}
        >
          <Plus />
          <span className="truncate">{t(labelKey)}</span>
        </Button>
      ))}
    </div>
  );
}

/**
 * The icon is only for drawing. onPick takes the plain pick type, but the object it gets still
 * carries the icon.
 */
type Entry = AirToolPick & { icon: ReactNode };

/**
 * Reads the three atoms on each render, so a tool added while the popover is open appears in the
 * list.
 */
function useGroups(search: string) {
  const connectors = useAtomValue(sourcesAtom).map((source): Entry => {
    const { slug, name } = source.config;
    // An empty name falls back to the slug, so the row has something to show and to search for.
    return { kind: 'source', slug, name: name || slug, icon: <SourceAvatar source={source} size="xs" /> };
  });
  const skills = useAtomValue(skillsAtom).map(({ slug, metadata }): Entry => ({
    kind: 'skill',
    slug,
    name: metadata.name || slug,
    icon: <GraduationCap />,
  }));
  // One automation can yield several picks or none, hence flatMap; they all get the same icon.
  const automations = useAtomValue(automationsAtom)
    .flatMap(picksOfAutomation)
    .map((pick): Entry => ({ ...pick, icon: <Zap /> }));
  const matching = (titleKey: string, all: Entry[]) => ({
    titleKey,
    entries: all.filter((entry) => matchesPick(entry, search)),
  });
  // Empty groups are dropped so that no heading stands alone, and so that the first group left is
  // sure to have an entry. Entries relies on that for the Enter key.
  return [
    matching('air.palette.connectors', connectors),
    matching('air.palette.skills', skills),
    matching('air.palette.automations', automations),
  ].filter(({ entries }) => entries.length > 0);
}

interface EntriesProps {
  search: string;
  onSearch: (search: string) => void;
  onPick: (pick: AirToolPick) => void;
}

function Entries({ search, onSearch, onPick }: EntriesProps) {
  const { t } = useTranslation();
  const groups = useGroups(search);
  // The topmost match, which Enter picks. If the search fits only skills, the connectors are gone
  // from the list and this is the first skill. Without a match it is undefined, which also brings
  // up the message that nothing was found.
  const first = groups[0]?.entries[0];
  // Enter is ignored during composition, where an input method uses it to confirm a word;
  // otherwise typing Japanese, say, would pick a tool halfway through.
  return (
    <>
      <ListSearchField
        value={search}
        placeholder={t('air.palette.search')}
        closeLabel={t('common.clear')}
        onChange={onSearch}
        onKeyDown={({ key, nativeEvent }) => key === 'Enter' && !nativeEvent.isComposing && first && onPick(first)}
      />
      <div className="max-h-[380px] overflow-y-auto p-1.5">
        {!first && <p className="text-faint px-3 py-6 text-center">{t('air.palette.nothing')}</p>}
        {groups.map(({ titleKey, entries }) => (
          <section key={titleKey} aria-label={t(titleKey)}>
            <h3 className="text-faint px-2 pt-2 pb-1 text-xs font-medium tracking-wide uppercase">{t(titleKey)}</h3>
            {entries.map((entry) => (
              <button
                key={entry.slug}
                type="button"
                className="hover:bg-fill-2 [&>svg]:text-muted flex h-8 w-full items-center gap-2 rounded-md px-2 [&>svg]:size-4 [&>svg]:shrink-0"
                onClick={() => onPick(entry)}
              >
                {entry.icon}
                <span className="truncate">{entry.name}</span>
              </button>
            ))}
          </section>
        ))}
      </div>
    </>
  );
}

/** The workspace's tools. Choosing one makes a block that is bound to it. */
export function AirPalette() {
  const { t } = useTranslation();
  const air = useAirActions();
  const [isOpen, setOpen] = useState(false);
  // Kept here and not in Entries, so the search text is still there when the popover is opened
  // again.
  const [search, setSearch] = useState('');
  // createAt runs first, as an argument, and gives the id of the new block, which updateBlock then
  // fills from the pick. asOneStep wraps the two, so that creating and filling count as one change
  // rather than leaving an empty block as a step of its own.
  const place = (pick: AirToolPick) => {
    setOpen(false);
    air.asOneStep(() => air.updateBlock(air.createAt(undefined, 'block'), blockOfPick(pick)));
  };
  // The popover closes by three ways that share isOpen: its own onOpenChange, a placed pick, and a
  // choice in AirCreate.
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger>
        <IconButton icon={<Blocks />} label={t('air.palette.title')} className="size-8 rounded-lg" />
      </PopoverTrigger>
      <PopoverContent
        aria-label={t('air.palette.title')}
        side="top"
        sideOffset={12}
        className="flex w-[300px] flex-col overflow-hidden p-0"
      >
        <Entries search={search} onSearch={setSearch} onPick={place} />
        <AirCreate onChoose={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  );
}
