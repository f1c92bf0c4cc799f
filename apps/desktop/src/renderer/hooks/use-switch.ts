/*
 * Finds the pair of desktop API methods for a switch by its key and hands them to useSetting, with
 * the switch's default shown until the first read answers.
 */
import { defaultOf, type ServedSwitch, type Switches } from '@velto/shared/protocol/switches';
import { desktopApi } from '../lib/desktop-api.ts';
import { type Setting, type SettingSource, useSetting } from './use-setting.ts';

/** One of the application's switches. */
export function useSwitch<Key extends ServedSwitch>(key: Key): Setting<Switches[Key]> {
  const api = desktopApi();
  // A key such as `someKey` becomes `SomeKey`, giving `getSomeKey` and `setSomeKey`.
  const name = (key.charAt(0).toUpperCase() + key.slice(1)) as Capitalize<Key>;
  const source = { initial: defaultOf(key), read: api[`get${name}`], write: api[`set${name}`] };
  return useSetting(source as unknown as SettingSource<Switches[Key]>);
}
