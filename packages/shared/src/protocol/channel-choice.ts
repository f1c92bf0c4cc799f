/*
 * Flattens a choice of channels, made by group, into the set of their wire strings.
 */
import { RPC_CHANNELS } from './channels.ts';

type Groups = typeof RPC_CHANNELS;

/** Some of the channels, by group. */
export type ChannelChoice = { readonly [Group in keyof Groups]?: 'all' | readonly (keyof Groups[Group])[] };

export const chosenChannels = (choice: ChannelChoice): ReadonlySet<string> =>
  new Set(
    Object.entries<'all' | readonly string[]>(choice).flatMap(([group, names]) => {
      const ofGroup: Record<string, string> = RPC_CHANNELS[group as keyof Groups];
      // `{ shell: ['OPEN_URL'] }` gives just 'shell:openUrl'. The `!` rests on `ChannelChoice`,
      // which admits only names of that group.
      return names === 'all' ? Object.values(ofGroup) : names.map((name) => ofGroup[name]!);
    }),
  );
