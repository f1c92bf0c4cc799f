/*
 * Lets the user pick the colour mode with tabs and the colour theme from a list. Both controls
 * read their value from `useTheme` and write back through its setters, so this component holds no
 * state of its own.
 */
import { Monitor, Moon, Sun } from 'lucide-react';
import { Tabs, TabsList, TabsTrigger } from '../../components/ui/display/tabs.tsx';
import { Select } from '../../components/ui/select.tsx';
import { useTheme } from '../../context/ThemeContext.tsx';
import { BUNDLED_THEMES } from '../../lib/theme/bundled-themes.ts';

const MODES = [
  { mode: 'light', label: 'Light', icon: <Sun /> },
  { mode: 'dark', label: 'Dark', icon: <Moon /> },
  { mode: 'system', label: 'System', icon: <Monitor /> },
];

/**
 * Puts 'default' first: compared with any other theme it yields 0 - 1 = -1. The rest compare as 0
 * and keep their order, since the sort is stable. A theme without a name is listed under its
 * value.
 */
const THEMES = [...BUNDLED_THEMES]
  .map(([value, { name }]) => ({ value, label: name || value }))
  .toSorted((a, b) => Number(b.value === 'default') - Number(a.value === 'default'));

/** The stage follows by itself, as a second window would. */
export function ThemeChoice() {
  // The list shows the theme in effect, which is read from a different field than the setter's
  // name suggests.
  const theme = useTheme();
  return (
    <>
      <Tabs value={theme.mode} onValueChange={theme.setMode}>
        <TabsList>
          {MODES.map(({ mode, label, icon }) => (
            <TabsTrigger key={mode} value={mode} title={label}>
              {icon}
              <span className="max-md:sr-only">{label}</span>
            </TabsTrigger>
          ))}
        </TabsList>
      </Tabs>
      <Select
        aria-label="Theme"
        placeholder="Theme"
        className="h-[30px] w-40"
        items={THEMES}
        value={theme.effectiveColorTheme}
        onValueChange={theme.setColorTheme}
      />
    </>
  );
}
