import { useEffect, useState } from 'react';

type MathPlugin = (typeof import('./math-plugin.ts'))['math'];

let plugin: MathPlugin | undefined;

const HAS_MATH = /\$\$|\\\(|\\\[/;

/** Formulas are rare and their fonts are large: the plugin comes with the first text that has one. */
export function useMathPlugin(text: string): MathPlugin | undefined {
  const [loaded, setLoaded] = useState(plugin);
  const isNeeded = !loaded && HAS_MATH.test(text);
  useEffect(() => {
    if (!isNeeded) return undefined;
    let isCurrent = true;
    void import('./math-plugin.ts').then(({ math }) => {
      plugin = math;
      if (isCurrent) setLoaded(math);
    });
    return () => {
      isCurrent = false;
    };
  }, [isNeeded]);
  return loaded;
}
