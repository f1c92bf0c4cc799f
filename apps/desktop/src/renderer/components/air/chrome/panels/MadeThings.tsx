/*
 * Shows a button for each thing that the session's assistant has made, and opens its page by
 * writing it to airEntityAtom. The list comes from the desktop API, while the automations atom
 * serves only to turn an automation's name into its id at the click.
 */
import type { AirMade } from '@velto/shared/air/spec';
import { useAtomValue, useSetAtom } from 'jotai';
import { ArrowUpRight } from 'lucide-react';
import { airEntityAtom } from '../../../../atoms/air.ts';
import { automationsAtom } from '../../../../atoms/entities/automations.ts';
import { useAnswer } from '../../../../hooks/use-answer.ts';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import type { AutomationListItem } from '../../../../lib/automations/types.ts';
import { Button } from '../../../ui/button.tsx';

/** What made an automation knows it by its name, and its page is found by its id. */
function withPage(thing: AirMade, automations: readonly AutomationListItem[]): AirMade {
  // The first automation of that name wins. Other kinds make this false and pass through
  // unchanged, and an automation that isn't in the list keeps its name as slug.
  const automation = thing.kind === 'automation' && automations.find(({ name }) => name === thing.slug);
  return automation ? { ...thing, slug: automation.id } : thing;
}

/** The skills, connectors, flows and automations that its last reply made. */
export function MadeThings({ sessionId }: { sessionId: string }) {
  const open = useSetAtom(airEntityAtom);
  const automations = useAtomValue(automationsAtom);
  // Without an answer the list is empty, and the wrapper then hides itself by empty:hidden.
  const { value: made = [] } = useAnswer(() => desktopApi().readAirAssistantMade(sessionId));
  return (
    <div className="flex flex-wrap gap-1.5 px-3 pb-1.5 empty:hidden">
      {made.map((thing) => (
        <Button
          key={`${thing.kind}/${thing.slug}`}
          variant="outline"
          size="sm"
          className="max-w-full"
          onClick={() => open(withPage(thing, automations))}
        >
          <span className="truncate">{thing.name ?? thing.slug}</span>
          <ArrowUpRight />
        </Button>
      ))}
    </div>
  );
}
