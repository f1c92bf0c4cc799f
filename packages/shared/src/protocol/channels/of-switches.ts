/*
 * Builds the channel constants of switches from the strings in `SWITCHES`, once as types and once
 * as values, and the two must follow the same naming rule.
 */
import { SERVED_SWITCHES, type ServedSwitch, SWITCHES } from '../switches.ts';

/** 'getSpellCheck' as 'GET_SPELL_CHECK'. */
type ConstantOf<Name extends string, Made extends string = ''> = Name extends `${infer Letter}${infer Rest}`
  ? ConstantOf<Rest, `${Made}${Letter extends Uppercase<Letter> ? '_' : ''}${Uppercase<Letter>}`>
  : Made;

type SwitchChannel = (typeof SWITCHES)[ServedSwitch]['get' | 'set'];
type ChannelsOf<Group extends string> = {
  /**
   * A channel of another group maps to `never`, which drops its key.
   */
  readonly [Channel in SwitchChannel as Channel extends `${Group}:${infer Name}` ? ConstantOf<Name> : never]: Channel;
};

const CHANNELS: string[] = SERVED_SWITCHES.flatMap((key) => [SWITCHES[key].get, SWITCHES[key].set]);
/**
 * `$&` is the matched character, so 'getSpellCheck' becomes 'get_Spell_Check' before it is put in
 * capitals.
 */
const constantOf = (name: string) => name.replace(/[^a-z]/g, '_$&').toUpperCase();

/** The channels of a group that read and change switches: `GET_SPELL_CHECK` and so on. */
export function channelsOfSwitches<Group extends string>(group: Group): ChannelsOf<Group> {
  // The colon keeps out a longer group that begins with the same letters.
  const own = CHANNELS.filter((channel) => channel.startsWith(`${group}:`));
  // The cast is unchecked: `Object.fromEntries` loses the single keys.
  return Object.fromEntries(
    own.map((channel) => [constantOf(channel.slice(group.length + 1)), channel]),
  ) as ChannelsOf<Group>;
}
