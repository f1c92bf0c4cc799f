/*
 * Draws one terminal and joins it to the shell with the given id. Mounting builds a screen, opens
 * and fits it, and only then attaches it, so the shell is asked for at the fitted size. A new id
 * or folder tears all of this down and builds it afresh, while a new theme goes through an effect
 * of its own and leaves the screen and its text standing.
 */
import { cn } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { i18n } from '@velto/shared/i18n/instance';
import { FitAddon } from '@xterm/addon-fit';
import type { Terminal } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import { useEffect, useRef, type CSSProperties } from 'react';
import { useTheme } from '../../context/ThemeContext.tsx';
import { useLatest } from '../../lib/use-latest.ts';
import { attachTerminal } from './attach-terminal.ts';
import { openLink } from './open-link.ts';
import { SteadyTerminal } from './steady-terminal.ts';

const DARK_THEME = { background: '#0a0a0a', foreground: '#e4e4e7', cursor: '#e4e4e7', selectionBackground: '#3f3f46' };
const LIGHT_THEME = { background: '#ffffff', foreground: '#18181b', cursor: '#18181b', selectionBackground: '#d4d4d8' };

const SETTINGS = {
  fontFamily: 'Menlo, Monaco, "SF Mono", "Courier New", monospace',
  fontSize: 13,
  cursorBlink: true,
  allowProposedApi: true,
  // Programs choose their colours for a dark ground.
  minimumContrastRatio: 3,
  linkHandler: { activate: (_click: MouseEvent, address: string) => void openLink(address) },
};

/** The library makes swapped colours fit one that they no longer stand on: a dark grey on the dark bars of programs. */
const SWAPPED_COLOURS = '[&_.xterm-bg-257:not([class*=xterm-fg-])]:text-(--terminal-ground)!';

/** Ctrl+C belongs to the shell, so copying takes Shift as well. */
function copyByKey(screen: Terminal, event: KeyboardEvent): boolean {
  // True hands the key on to the library, so plain Ctrl+C still reaches the shell.
  if (!event.ctrlKey || !event.shiftKey || event.code !== 'KeyC') return true;
  event.preventDefault();
  // The library calls this for the release of a key too, so only the press copies. With nothing
  // selected the clipboard keeps what it has, but the key is still swallowed.
  if (event.type === 'keydown' && screen.hasSelection()) void navigator.clipboard.writeText(screen.getSelection());
  return false;
}

export function TerminalView({ id, cwd, className }: { id: string; cwd?: string; className?: string }) {
  const theme = useTheme().isDark ? DARK_THEME : LIGHT_THEME;
  const latestTheme = useLatest(theme);
  const container = useRef<HTMLDivElement>(null);
  const shown = useRef<Terminal>(null);
  useEffect(() => {
    const screen = new SteadyTerminal({ ...SETTINGS, theme: latestTheme() });
    const fitting = new FitAddon();
    shown.current = screen;
    screen.loadAddon(fitting);
    screen.attachCustomKeyEventHandler((event) => copyByKey(screen, event));
    screen.open(container.current!);
    screen.textarea?.setAttribute('aria-label', i18n.t('terminal.input'));
    fitting.fit();
    const detach = attachTerminal(screen, id, cwd);
    // A hidden container measures zero wide. Fitting to that would shrink the screen, and
    // attachTerminal sends each new size on to the shell.
    const observer = new ResizeObserver(([entry]) => entry?.contentRect.width && fitting.fit());
    observer.observe(container.current!);
    takeFocus(screen);
    return () => {
      observer.disconnect();
      // Parting comes before disposal, because it still takes its listeners off the screen and its
      // textarea.
      detach();
      screen.dispose();
    };
  }, [id, cwd, latestTheme]);
  // Runs after the effect above, so on mount it already finds the new screen.
  useEffect(() => {
    if (shown.current) shown.current.options.theme = theme;
  }, [theme]);
  return (
    <div
      data-terminal
      className={cn('size-full overflow-hidden py-2 pl-3', className)}
      style={{ background: theme.background, '--terminal-ground': theme.background } as CSSProperties}
    >
      <div ref={container} className={cn('size-full [&_.xterm-viewport]:bg-transparent!', SWAPPED_COLOURS)} />
    </div>
  );
}
